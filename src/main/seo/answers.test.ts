import { expect, test, vi } from 'vitest';
import { requestOf } from '#common/api/request.ts';
import { onThisMachine } from '#common/api/route.ts';
import { seoProjectRoutes } from '#common/api/seo.ts';
import { workspaceRoutes } from '#common/api/workspaces.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { createSeoAnswers } from './answers.ts';

const projects = requestOf(seoProjectRoutes.listProjects, {});
const projectsHere = requestOf(onThisMachine(seoProjectRoutes.listProjects), {});
const team = requestOf(workspaceRoutes.getRoster, { workspaceId: 'seo' });

test.each([
  { name: 'projects', request: projects, chosen: 'machine', isHere: true },
  { name: 'projects', request: projects, chosen: 'cloud', isHere: false },
  { name: 'projects of this machine', request: projectsHere, chosen: 'cloud', isHere: true },
  {
    name: 'another owner’s projects',
    request: { ...projects, isOthersWorkspace: true },
    chosen: 'machine',
    isHere: false,
  },
  { name: 'a team', request: team, chosen: 'machine', isHere: false },
])(
  '$name are answered here where the $chosen is chosen: $isHere',
  ({ request, chosen, isHere }) => {
    const { pages } = createSeoAnswers({} as DesktopDatabase, () => chosen === 'machine', {
      read: vi.fn(),
      change: vi.fn(),
    });
    expect(pages.handles({ accessToken: '', ...request })).toBe(isHere);
  },
);

test('other processes hear that the projects are elsewhere', async () => {
  const answers = createSeoAnswers({} as DesktopDatabase, () => false, {
    read: vi.fn(),
    change: vi.fn(),
  });
  expect(await answers.read({ ownerEmail: 'maya@lanternrow.example', path: '/seo/projects' })).toBe(
    null,
  );
});

test('figures are read outside the main process', async () => {
  const read = vi.fn(async () => ({ ok: true, status: 200, data: { data: 'curve' } }));
  const answers = createSeoAnswers({} as DesktopDatabase, () => true, { read, change: vi.fn() });
  const { path } = requestOf(seoProjectRoutes.getVisibility, { id: 'proj_1', days: 30 });
  expect(await answers.read({ ownerEmail: 'maya@lanternrow.example', path })).toBe('curve');
});
