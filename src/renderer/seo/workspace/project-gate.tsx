import { Plus, ScanSearch } from 'lucide-react';
import { Fragment, type ReactNode } from 'react';
import type { SeoProject } from '#common/seo.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { useSeoProjectContext } from './context.tsx';

/** Every screen of a project stands behind it. Another project begins anew. */
export function SeoProjectGate({ children }: { children: (project: SeoProject) => ReactNode }) {
  const { query, project } = useSeoProjectContext();
  return (
    <QueryView
      query={query}
      loading={<LoadingState size="page" />}
      failure="Couldn't load your SEO projects"
      className="m-6"
    >
      {() => (project ? <Fragment key={project.id}>{children(project)}</Fragment> : <NoProjects />)}
    </QueryView>
  );
}

function NoProjects() {
  const { navigate } = useSeoProjectContext();
  // On one machine the owner says how often.
  const rhythm = useIsLocalSeo() ? '' : ' every day';
  return (
    <EmptyState
      tone="plain"
      icon={ScanSearch}
      title="Track your first site"
      description={`Add your website, your App Store listing, or both. We check Google${rhythm} for the keywords you care about and tell you where you land.`}
      action={
        <Button size="sm" onClick={() => navigate('new')}>
          <Plus aria-hidden />
          New SEO project
        </Button>
      }
    />
  );
}
