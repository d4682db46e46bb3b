import { expect, test } from 'vitest';
import {
  defaultPreferencesPatch,
  llmModelLabel,
  llmProviderLabel,
  preferencesApiToPatch,
  readPublicDiarySlug,
} from './preferences-draft.ts';

test('a stored value counts under either name, also when it is false, zero or empty', () => {
  const stored = {
    enabled: false,
    agentMode: null,
    agent_mode: 'write',
    autopilot_level: 0,
    portfolioScheduleCrons: [],
    portfolio_schedule_crons: ['0 9 * * 1'],
  };
  expect(preferencesApiToPatch(stored)).toEqual({
    ...defaultPreferencesPatch(),
    enabled: false,
    agentMode: 'write',
    autopilotLevel: 0,
    portfolioScheduleCrons: [],
    scheduleCrons: [],
  });
  expect(readPublicDiarySlug({ publicDiarySlug: '' })).toBeNull();
  expect(readPublicDiarySlug({ public_diary_slug: 'oak' })).toBe('oak');
});

test('two drafts share no list', () => {
  defaultPreferencesPatch().scheduleCrons.push('* * * * *');
  expect(defaultPreferencesPatch().scheduleCrons).toEqual(['0 8 * * *']);
});

test.each([
  ['moonshot', 'Kimi (Moonshot)'],
  ['openai', 'Open'],
  ['constructor', 'constructor'],
])('the provider %s is called %s', (id, label) => {
  expect(llmProviderLabel({ providerLabels: { openai: 'Open' } }, id)).toBe(label);
});

test('a model that the catalog lacks goes by its id', () => {
  const catalog = { openai: [{ id: 'a', label: 'Model A', supportsTools: true }] };
  expect(llmModelLabel({ catalog }, 'openai', 'a')).toBe('Model A');
  expect(llmModelLabel({ catalog }, 'openai', 'b')).toBe('b');
  expect(llmModelLabel(undefined, 'google', 'a')).toBe('a');
});
