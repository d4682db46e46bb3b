import { expect, test } from 'vitest';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { buildAskSystemPrompt } from './ask-prompt.ts';
import { BASE_INSTRUCTIONS } from './base-instructions.ts';
import { buildEnabledIntegrationsNote } from './integrations-note.ts';
import { buildMemoryContext, type PromptFact } from './memory-context.ts';
import { buildSystemPrompt, type StaleAction } from './system-prompt.ts';

const fact = (key: string, value: string, more: Partial<PromptFact> = {}): PromptFact => ({
  key,
  value,
  kind: 'observation',
  appId: null,
  ...more,
});
const promptFor = (row: object, facts: PromptFact[] = [], stale: StaleAction[] = []) =>
  buildSystemPrompt(mapPreferences({ ...row }), facts, null, stale);

test('the owner’s own words follow the persona, and the owner’s exclusions end the prompt', () => {
  const prompt = buildSystemPrompt(
    mapPreferences({
      persona_preset: 'cfo',
      persona_prompt: 'Think of Ana.',
      briefing_exclude_topics: ['revenue'],
    }),
    [fact('tone', 'Short')],
    'Maya',
    [],
    'event',
    'google',
    true,
    '\n\nManaged text',
  );
  const headings = [...prompt.matchAll(/^## ([^\n]+)/gm)].map(([, heading]) => heading);
  expect(headings).toEqual([
    'Custom instructions from your co-founder',
    'Cadence: event-triggered',
    'Personality (briefing voice)',
    'Briefing language',
    'Agent mode: READ (approval required)',
    'Autopilot: level 1',
    'Cross-platform product briefing',
    'Enabled integrations',
    'Owner',
    'What you already know',
    'Topics the owner excluded (HARD, overrides the brief format)',
  ]);
  expect(prompt).toContain('in CFO mode');
  expect(prompt).toContain('from your co-founder\nThink of Ana.\n\nManaged text\n\n## Cadence');
  expect(prompt).toContain('First name: Maya. Use their first name in the greeting.');
  expect(prompt.endsWith('Never propose an action whose category or impact is revenue.')).toBe(
    true,
  );
});

test('settings that no table knows leave the rest standing', () => {
  const prompt = promptFor({ persona_preset: 'toString' });
  expect(prompt.startsWith(BASE_INSTRUCTIONS)).toBe(true);
  expect(prompt).toContain('Voice: a balanced co-founder');
});

test.each([
  [{}, [fact('owner_locale', 'pt-BR')], 'em português'],
  [{}, [fact('owner_locale', 'Turkish')], 'in English'],
  [{}, [fact('owner_locale', 'auto')], 'in English'],
  [{ briefing_language: 'de' }, [fact('owner_locale', 'ja')], 'auf Deutsch'],
])('%j with %j is written %s', (row, facts, language) => {
  expect(promptFor(row, facts)).toContain(`\`briefingMarkdown\` ${language}.`);
});

test('the owner decides how long it is', () => {
  expect(promptFor({ briefing_length: 'short' })).toContain('wants it short');
  expect(promptFor({})).not.toContain('## Briefing length');
});

test('waiting actions are counted, the critical ones first', () => {
  const stale = [
    { priority: 'high', staleDays: 20 },
    { priority: 'critical', staleDays: 9 },
  ];
  expect(promptFor({}, [], stale)).toContain(
    'The owner has 1 CRITICAL action(s) have been pending for 9+ days and 1 other action(s) are also overdue.',
  );
  expect(promptFor({}, [], stale.slice(0, 1))).toContain('has 1 other action(s) are also overdue.');
});

test('integrations decide what may be proposed', () => {
  const note = (
    enabledIntegrations: string[],
    facts: PromptFact[] = [],
    platform?: 'apple' | 'google',
  ) => buildEnabledIntegrationsNote({ enabledIntegrations }, facts, platform);
  expect(note([])).toBe(
    '\n\n## Enabled integrations\nNo integrations are enabled. Do not propose any external actions.',
  );
  expect(note(['slack', 'github'])).toContain('Never propose a `linear_issue`');
  const both = ['linear', 'github'];
  expect(note(both, [fact('preferred_issue_tracker', ' GitHub ')])).toMatch(
    /must be a `github_issue`\. Use a `linear_issue` only when/,
  );
  expect(note(both, [fact('preferred_issue_tracker', 'jira')])).toContain('alternate from run');
  expect(note(['asc_write'])).toContain('## ASC write');
  expect(note(['asc_write'], [], 'google')).not.toContain('## ASC write');
  expect(note(['cursor', 'hermes'])).toContain('`provider` is one of `cursor`, `hermes`.');
});

test('rules stand before what is merely known', () => {
  expect(buildMemoryContext([])).toBe('');
  const known = buildMemoryContext([
    fact('home', 'Lisbon'),
    fact('icon', 'Won', { appId: '1' }),
    fact('tone', 'Short', { kind: 'constraint' }),
    fact('ads', 'None', { kind: 'anti_pattern', appId: '1' }),
  ]);
  const keys = [...known.matchAll(/^ {2}- (\w+): /gm)].map(([, key]) => key);
  expect(keys).toEqual(['ads', 'tone', 'icon', 'home']);
  expect(buildMemoryContext([fact('home', 'Lisbon')])).toBe(
    '\n\n## What you already know\nUser context from memory:\n  - home: Lisbon',
  );
});

test('the chat knows the owner’s day, mode and rules', () => {
  const now = new Date('2026-07-01T23:30:00Z');
  const rules = [fact('tone', 'Short', { kind: 'constraint' })];
  const ask = (row: object) => buildAskSystemPrompt(mapPreferences({ ...row }), rules, 'Maya', now);
  const prompt = ask({ timezone: 'Asia/Tokyo', enabled_integrations: ['linear'] });
  expect(prompt).toContain('Today is Thursday, 2 July 2026 (Asia/Tokyo).');
  expect(prompt).toContain("The owner's first name is Maya.");
  expect(prompt).toContain('You change nothing by yourself.');
  expect(prompt).toContain('  - tone: Short');
  expect(prompt).not.toContain('briefingMarkdown');
  expect(ask({ timezone: 'Mars/Olympus' })).toContain('1 July 2026 (UTC)');
  expect(ask({ agent_mode: 'write' })).toContain('do it with the matching tool');
});
