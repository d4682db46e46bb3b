/** The SEO workspace on an app's page, for the project that is about the app. */

import { ArrowUpRight } from 'lucide-react';
import { useState } from 'react';
import type { SeoProject } from '#common/seo.ts';
import { type UserApp, useUserApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { useSeoProjects } from './data/projects.ts';
import {
  type SeoPlace,
  SeoProjectProvider,
  type SeoScreen,
  useSeoProjectContext,
} from './workspace/context.tsx';
import { NewSeoProjectPanel } from './workspace/new-project.tsx';
import { ProviderKeyNotice } from './workspace/notices.tsx';
import { ScanButton, ScanNotice, ScanOutcome } from './workspace/scan.tsx';
import { ShownScreen } from './workspace/shown-screen.tsx';
import { useSeoTabs } from './workspace/tabs.ts';

type LinkedApp = Pick<UserApp, 'id' | 'store_app_id' | 'app_name'>;

const MIN_NAME_LENGTH = 3;

/** Letters and digits of every script, so that no real name becomes empty. */
const lettersOf = (name: string | null) =>
  (name ?? '').toLowerCase().replace(/[^\p{Letter}\p{Number}]/gu, '');

/** By the row of any build, else by an id in a store, else by a name that begins like the app's. */
export function findLinkedSeoProject<
  Project extends Pick<SeoProject, 'userAppId' | 'appId' | 'name'>,
>(projects: readonly Project[], builds: readonly LinkedApp[]): Project | null {
  const isOfBuild = ({ userAppId }: Project) => builds.some(({ id }) => id === userAppId);
  const isOfStoreApp = ({ appId }: Project) =>
    Boolean(appId) && builds.some(({ store_app_id }) => store_app_id === appId);
  const names = builds
    .map(({ app_name }) => lettersOf(app_name))
    .filter((name) => name.length >= MIN_NAME_LENGTH);
  const isNamedAlike = (project: Project) => {
    const own = lettersOf(project.name);
    return own !== '' && names.some((name) => own.startsWith(name) || name.startsWith(own));
  };
  return (
    projects.find(isOfBuild) ?? projects.find(isOfStoreApp) ?? projects.find(isNamedAlike) ?? null
  );
}

type AppSeoTabProps = {
  userId: string;
  app: UserApp;
  /** Of the product that the page is about. */
  builds: readonly UserApp[];
  /** To the workspace itself. */
  onOpenSeo: (place: SeoPlace) => void;
};

export function AppSeoTab({ userId, app, builds, onOpenSeo }: AppSeoTabProps) {
  const { data: apps = builds } = useUserApps(userId);
  const [place, setPlace] = useState<SeoPlace>({});
  const query = useSeoProjects();
  const linked = findLinkedSeoProject(query.data ?? [], builds);
  return (
    <SeoProjectProvider place={{ ...place, projectId: linked?.id }} onPlaceChange={setPlace}>
      {/* The screens have the page's margin in them, and scroll by themselves under its header. */}
      <div className="-m-6 flex h-[calc(100dvh-5.5rem)] flex-col">
        <QueryView query={query} failure="Couldn't load your SEO projects" className="m-6">
          {() =>
            linked ? (
              <AppSeoTabBody project={linked} apps={apps} onOpenSeo={onOpenSeo} />
            ) : (
              <NewSeoProjectPanel apps={apps} appId={app.id} />
            )
          }
        </QueryView>
      </div>
    </SeoProjectProvider>
  );
}

type AppSeoTabBodyProps = {
  project: SeoProject;
  apps: readonly UserApp[];
  onOpenSeo: (place: SeoPlace) => void;
};

function AppSeoTabBody({ project, apps, onOpenSeo }: AppSeoTabBodyProps) {
  const { screen, navigate } = useSeoProjectContext();
  const { id, name, websiteDomain, country } = project;
  usePageHeaderExtension({
    extraActions: (
      <>
        <ScanButton projectId={id} />
        <Button variant="outline" size="sm" onClick={() => onOpenSeo({ screen, projectId: id })}>
          Open in SEO
          <ArrowUpRight aria-hidden />
        </Button>
      </>
    ),
  });
  return (
    <>
      <ScanOutcome projectId={id} className="mx-6 mt-4" />
      {screen !== 'settings' && <ProviderKeyNotice className="mx-6 mt-4" />}
      <ScanNotice project={project} className="mx-6 mt-4" />
      <Tabs value={screen} onValueChange={(next) => navigate(next as SeoScreen)}>
        <PageBar
          actions={
            <PageMeta className="truncate">
              {[websiteDomain || name, country.toUpperCase()].join(' · ')}
            </PageMeta>
          }
        >
          <TabsList aria-label="SEO">
            {useSeoTabs()
              .filter((tab) => tab.screen !== 'complaints' && tab.screen !== 'pages')
              .map((tab) => (
                <TabsTrigger key={tab.screen} value={tab.screen}>
                  {tab.label}
                </TabsTrigger>
              ))}
            <TabsTrigger value="settings">Settings</TabsTrigger>
          </TabsList>
        </PageBar>
      </Tabs>
      <div key={screen} className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <ShownScreen apps={apps} />
      </div>
    </>
  );
}
