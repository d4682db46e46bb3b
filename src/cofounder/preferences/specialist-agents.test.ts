import { expect, test } from 'vitest';
import {
  canonicalizeSpecialistAgentId,
  formatSpecialistAgentWorkerBrief,
  getEnabledSpecialistAgents,
  normalizeSpecialistAgents,
} from './specialist-agents.ts';
import { SPECIALIST_AGENT_REGISTRY } from './specialist-registry.ts';

test('retired agents live on in their successors', () => {
  expect(['aso', 'pricing', 'toString', 7].map(canonicalizeSpecialistAgentId)).toEqual([
    'aso',
    'product_intelligence',
    null,
    null,
  ]);
  const installs = normalizeSpecialistAgents([
    { id: 'reviews', enabled: false, appIds: ['1', ' 2 '], config: { tone: 'dry', depth: 1 } },
    { id: 'astrology' },
    null,
    { id: 'ads', maxAutopilotLevel: 9, appIds: [' '], profileImageUrl: ' a.png ', config: [] },
    {
      id: 'pricing',
      installedAt: 'then',
      appIds: [2, 3],
      maxAutopilotLevel: 0,
      config: { depth: 2 },
    },
  ]);
  expect(installs).toEqual([
    {
      id: 'product_intelligence',
      enabled: true,
      installedAt: 'then',
      profileImageUrl: null,
      appIds: ['1', '2', '3'],
      maxAutopilotLevel: 0,
      config: { tone: 'dry', depth: 2 },
    },
    { id: 'ads', enabled: true, installedAt: null, profileImageUrl: 'a.png' },
  ]);
  expect(normalizeSpecialistAgents({ id: 'ads' })).toEqual([]);
});

test('a run gets the agents that are switched on for its app', () => {
  const installs = normalizeSpecialistAgents([
    { id: 'social_media', enabled: true },
    { id: 'aso', appIds: ['2'] },
    { id: 'ads' },
    { id: 'reviews', enabled: false },
  ]);
  expect(installs[0]?.enabled).toBe(false);
  const idsFor = (appId?: string) =>
    getEnabledSpecialistAgents(installs, appId).map((agent) => agent.definition.id);
  expect([idsFor(), idsFor('1'), idsFor('2')]).toEqual([['aso', 'ads'], ['ads'], ['aso', 'ads']]);
  expect(getEnabledSpecialistAgents(undefined)).toEqual([]);
});

test('the brief names what the agent has and lacks', () => {
  const definition = { ...SPECIALIST_AGENT_REGISTRY.social_media, remit: ['Posts', 'Calendar'] };
  expect(formatSpecialistAgentWorkerBrief({ definition })).toBe(
    `Agent: Social Media Agent (social_media)
Role: ${definition.summary}
Remit:
- Posts
- Calendar
Required integrations: none
Optional integrations: none
Relevant data/tools: none yet
Autopilot cap for this specialist: Level 0.
Guardrails:
- ${definition.guardrails[0]}`,
  );
  const release = { definition: SPECIALIST_AGENT_REGISTRY.release_intelligence };
  const brief = formatSpecialistAgentWorkerBrief({ ...release, maxAutopilotLevel: 3 });
  expect(brief).toContain(
    'Required integrations: github\nOptional integrations: linear, asc_write',
  );
  expect(brief).toContain('Level 3.');
});
