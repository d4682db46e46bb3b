import { expect, test } from 'vitest';
import { defaultPreferencesPatch, type PreferencesPatch } from '../../preferences-draft.ts';
import { isSame } from './preferences-draft-state.ts';

const ads = { id: 'ads', enabled: true, installedAt: '2026-01-01', profileImageUrl: null } as const;
const aso = { ...ads, id: 'aso' } as const;

test.each<[string, Partial<PreferencesPatch>, Partial<PreferencesPatch>, boolean]>([
  ['another order', { autoApproveTypes: ['a', 'b'] }, { autoApproveTypes: ['b', 'a'] }, true],
  [
    'an agent installed anew, with empty lists',
    { specialistAgents: [ads, aso] },
    { specialistAgents: [{ ...aso, installedAt: null, appIds: [], config: {} }, ads] },
    true,
  ],
  [
    'an agent for fewer apps',
    { specialistAgents: [ads] },
    { specialistAgents: [{ ...ads, appIds: ['7'] }] },
    false,
  ],
  ['one type less', { autoApproveTypes: ['a'] }, { autoApproveTypes: [] }, false],
  ['another voice', {}, { personalityProfile: 'yc_partner' }, false],
])('%s', (_name, one, other, same) => {
  const draft = defaultPreferencesPatch();
  expect(isSame({ ...draft, ...one }, { ...draft, ...other })).toBe(same);
});
