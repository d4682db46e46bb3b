import { type FormEvent, useState } from 'react';
import { trimmedText } from '#common/loose-values.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { useCreateSeoProject } from '../data/projects.ts';
import { useIsLocalSeo } from '../mode.ts';
import { usePrice } from '../prices.ts';
import { useSeoProjectContext } from './context.tsx';
import {
  AboutProduct,
  type HostedFields,
  HostedSwitches,
  NEW_HOSTED_FIELDS,
} from './hosted-fields.tsx';
import { SeoActionError } from './notices.tsx';
import { fieldsOfDraft, NEW_DRAFT, NO_APP, ProjectFields, withApp } from './project-fields.tsx';

type NewSeoProjectPanelProps = {
  /** All builds. */
  apps: readonly UserApp[];
  /** Which the project is about, where that is settled. */
  appId?: string;
};

export function NewSeoProjectPanel({ apps, appId = NO_APP }: NewSeoProjectPanelProps) {
  const { projects, navigate } = useSeoProjectContext();
  const [draft, setDraft] = useState(() => withApp(NEW_DRAFT, appId, apps));
  const [hosted, setHosted] = useState(NEW_HOSTED_FIELDS);
  const isLocal = useIsLocalSeo();
  const creating = useCreateSeoProject();
  const price = usePrice('import');
  const isComplete =
    draft.name.trim() !== '' && (draft.websiteUrl.trim() || draft.appStoreUrl.trim()) !== '';
  const create = (event: FormEvent) => {
    event.preventDefault();
    const about = {
      productDescription: trimmedText(hosted.productDescription),
      targetAudience: trimmedText(hosted.targetAudience),
    };
    creating.mutate(
      { ...fieldsOfDraft(draft, apps), ...hosted, ...about },
      { onSuccess: ({ project }) => navigate('keywords', { projectId: project.id }) },
    );
  };
  const changeHosted = (change: Partial<HostedFields>) => setHosted({ ...hosted, ...change });
  return (
    <DashboardPageContent maxWidth="3xl">
      <DashboardPanel
        title="New SEO project"
        description={`The searches for which the website already ranks are imported with their positions. ${price}`}
        className="bg-card"
      >
        <form onSubmit={create} className="grid gap-4 p-4">
          <ProjectFields draft={draft} onChange={setDraft} apps={apps} />
          {!isLocal && (
            <>
              <div className="grid grid-cols-2 gap-x-4">
                <AboutProduct fields={hosted} onChange={changeHosted} />
              </div>
              <div className="ui-settings-rows border-t border-border pt-4">
                <HostedSwitches fields={hosted} onChange={changeHosted} />
              </div>
            </>
          )}
          <SeoActionError error={creating.error} />
          <div className="flex justify-end gap-2">
            {projects.length > 0 && appId === NO_APP && (
              <Button variant="outline" onClick={() => navigate('overview')}>
                Cancel
              </Button>
            )}
            <Button type="submit" disabled={!isComplete} isBusy={creating.isPending}>
              Create project
            </Button>
          </div>
        </form>
      </DashboardPanel>
    </DashboardPageContent>
  );
}
