/** Where SEO data come from, what is watched, and what that may cost. */

import { hostedService } from '#renderer/data/bridge.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { MailboxSettings } from './mailboxes.tsx';
import { ModeSettings } from './mode.tsx';
import { ProjectSettings } from './project.tsx';
import { ProviderSettings } from './provider.tsx';

export function SeoSettingsPanel({ apps }: { apps: readonly UserApp[] }) {
  const { query, project } = useSeoProjectContext();
  const isLocal = useIsLocalSeo();
  return (
    <DashboardPageContent maxWidth="3xl">
      {!hostedService().isLocal && <ModeSettings />}
      <QueryView query={query} dense failure="Couldn't load your SEO projects">
        {() => project && <ProjectSettings key={project.id} project={project} apps={apps} />}
      </QueryView>
      <ProviderSettings />
      {!isLocal && <MailboxSettings />}
    </DashboardPageContent>
  );
}
