import { expect, test } from 'vitest';
import { type CofounderNav, cofounderPath, parseCofounderPath } from './navigation.tsx';

const area = '/dashboard/co-founder';
const integrations = '/dashboard/settings/integrations';

test.each<[path: string, nav: CofounderNav | null]>([
  [area, { section: 'overview' }],
  [`${area}/`, { section: 'overview' }],
  [`${area}?app=7`, { section: 'overview' }],
  [`${area}-notes`, { section: 'overview' }],
  [`${area}/constructor`, { section: 'overview' }],
  [`${area}/runs/`, { section: 'runs' }],
  [`${area}/runs/r1/events?x=1`, { section: 'run-detail', runId: 'r1' }],
  [`${area}/missions/m1?x=1`, { section: 'missions' }],
  [`${area}/company?tab=goals`, { section: 'settings', search: { tab: 'business' } }],
  [`${area}/chat?q=a+b%3F?&q=why%3F`, { section: 'chat', search: { q: 'why?' } }],
  [`${area}/chat?`, { section: 'chat' }],
  [integrations, { section: 'integrations' }],
  [`${integrations}/slack?x=1`, { section: 'integration-detail', provider: 'slack' }],
  ['/dashboard/reviews', null],
  [`https://orvanta.example${area}`, null],
])('%s leads to %j', (path, nav) => {
  expect(parseCofounderPath(path)).toEqual(nav);
});

test.each<CofounderNav>([
  { section: 'overview' },
  { section: 'integrations' },
  { section: 'report-detail', reportId: 'r1' },
  { section: 'agent-detail', agentId: 'aso' },
  { section: 'integration-detail', provider: 'slack' },
  { section: 'chat', search: { app: '42', q: 'Up & down = what? 100%' } },
  { section: 'settings' },
])('the path of %j leads back to it', (nav) => {
  expect(parseCofounderPath(cofounderPath(nav))).toEqual(nav);
});
