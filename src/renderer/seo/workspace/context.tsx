/** The project that the SEO screens show, and the way from one of them to another. */

import { createContext, type ReactNode, use, useMemo } from 'react';
import type { SeoProject } from '#common/seo.ts';
import { useSeoProjects } from '../data/projects.ts';

export type SeoScreen =
  | 'overview'
  | 'keywords'
  | 'research'
  | 'competitors'
  | 'domain'
  | 'audit'
  | 'complaints'
  | 'pages'
  | 'outreach'
  | 'backlinks'
  | 'settings'
  | 'new';

/** What is open; the window keeps it. */
export type SeoPlace = {
  /** The overview unless said otherwise. */
  screen?: SeoScreen;
  /** The first project unless it names one that is there. */
  projectId?: string;
  /** Which the screen "domain" shows; the project's own unless said otherwise. */
  domain?: string;
  /** What the rank tracker looks for. */
  search?: string;
};

type SeoWorkspace = {
  query: ReturnType<typeof useSeoProjects>;
  projects: readonly SeoProject[];
  /** Null while there is none. */
  project: SeoProject | null;
  screen: SeoScreen;
  domain: string;
  search: string;
  /** To another screen, and with it to another project or domain. */
  navigate: (screen: SeoScreen, to?: Omit<SeoPlace, 'screen'>) => void;
};

const Workspace = createContext<SeoWorkspace | null>(null);

const NO_PROJECTS: readonly SeoProject[] = [];

type SeoProjectProviderProps = {
  place: SeoPlace;
  onPlaceChange: (place: SeoPlace) => void;
  children: ReactNode;
};

export function SeoProjectProvider({ place, onPlaceChange, children }: SeoProjectProviderProps) {
  const query = useSeoProjects();
  const projects = query.data ?? NO_PROJECTS;
  const { screen = 'overview', projectId, domain = '', search = '' } = place;
  const project = projects.find(({ id }) => id === projectId) ?? projects[0] ?? null;
  const workspace = useMemo<SeoWorkspace>(
    () => ({
      query,
      projects,
      project,
      screen,
      domain,
      search,
      navigate: (next, to) => onPlaceChange({ projectId, screen: next, ...to }),
    }),
    [query, projects, project, screen, domain, search, projectId, onPlaceChange],
  );
  return <Workspace value={workspace}>{children}</Workspace>;
}

export function useSeoProjectContext(): SeoWorkspace {
  const workspace = use(Workspace);
  if (!workspace) throw new Error('SEO screens stand inside `SeoProjectProvider`.');
  return workspace;
}
