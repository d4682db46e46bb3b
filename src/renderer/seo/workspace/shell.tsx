/** The frame around every SEO screen: the project, its scans and the way from screen to screen. */

import { Plus, Settings2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { SeoProject } from '#common/seo.ts';
import { faviconOf } from '#renderer/data/site-icon.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { HeaderPicker } from '#renderer/ui/layout/header-pickers.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { BANNER_STRIP } from '#renderer/ui/states.tsx';
import { useLatestScan } from '../data/projects.ts';
import { useIsLocalSeo } from '../mode.ts';
import { type SeoScreen, useSeoProjectContext } from './context.tsx';
import { ProviderKeyNotice } from './notices.tsx';
import { matchUserAppForSeoProject } from './project-app.ts';
import { ScanButton, ScanNotice, ScanOutcome } from './scan.tsx';
import { useSeoTabs } from './tabs.ts';

type SeoShellProps = { apps: readonly UserApp[]; children: ReactNode };

export function SeoShell({ apps, children }: SeoShellProps) {
  const workspace = useSeoProjectContext();
  const { project, screen, navigate } = workspace;
  const isLocal = useIsLocalSeo();
  const { forget: forgetScan } = useLatestScan(project?.id);
  usePageHeaderExtension({
    hideRefresh: true,
    extraActions: (
      <>
        <ProjectPicker apps={apps} isLocal={isLocal} workspace={workspace} />
        {project && <ScanButton key={project.id} projectId={project.id} />}
        <Button variant="outline" size="sm" onClick={() => navigate('settings')}>
          <Settings2 aria-hidden />
          Settings
        </Button>
        <Button variant="outline" size="sm" onClick={() => navigate('new')}>
          <Plus aria-hidden />
          New project
        </Button>
      </>
    ),
  });
  return (
    <div className="ui-fill">
      <Tabs
        value={screen}
        onValueChange={(next) => {
          forgetScan();
          navigate(next as SeoScreen);
        }}
      >
        <TabsList
          variant="line"
          aria-label="SEO"
          className="overflow-x-auto [scrollbar-width:none]"
        >
          {useSeoTabs().map((tab) => (
            <TabsTrigger key={tab.screen} value={tab.screen}>
              {tab.label}
            </TabsTrigger>
          ))}
        </TabsList>
      </Tabs>
      {project && <ScanOutcome projectId={project.id} className={BANNER_STRIP} />}
      {screen !== 'settings' && <ProviderKeyNotice className={BANNER_STRIP} />}
      {project && <ScanNotice project={project} className={BANNER_STRIP} />}
      {/* Another screen begins at its top. */}
      <div key={screen} className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        {children}
      </div>
    </div>
  );
}

type ProjectPickerProps = {
  apps: readonly UserApp[];
  isLocal: boolean;
  workspace: ReturnType<typeof useSeoProjectContext>;
};

/** It stands in the window's header, outside the workspace. */
function ProjectPicker({ apps, isLocal, workspace }: ProjectPickerProps) {
  const { query, projects, project, screen, navigate } = workspace;
  // What failed stands on the screen itself.
  if (!project && query.isError) return null;
  if (!project) {
    return (
      <Button variant="secondary" size="sm" disabled>
        {query.isLoading ? 'Loading…' : 'No projects yet'}
      </Button>
    );
  }
  const iconOf = (one: SeoProject) =>
    matchUserAppForSeoProject(one, apps)?.app_icon_url ??
    (one.websiteDomain && !isLocal ? faviconOf(one.websiteDomain) : null);
  return (
    <HeaderPicker
      name="Project"
      label={project.name}
      icon={iconOf(project)}
      value={project.id}
      choices={projects.map((one) => ({ value: one.id, label: one.name, icon: iconOf(one) }))}
      onChoose={(projectId) => navigate(screen === 'new' ? 'overview' : screen, { projectId })}
    />
  );
}
