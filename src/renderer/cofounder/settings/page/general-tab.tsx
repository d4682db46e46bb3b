/** Who the co-founder is, how it speaks, and what it may do without asking. */

import { timeZoneNames } from '#common/time-zones.ts';
import type { Option } from '#renderer/ui/choice.tsx';
import { Textarea } from '#renderer/ui/controls.tsx';
import { RadioGrid, SettingsGroup, SettingsRow } from '#renderer/ui/settings-page.tsx';
import type { PreferencesPatch } from '../../preferences-draft.ts';
import { ChoiceRow } from './choice-row.tsx';
import type { PatchPreferences } from './preferences-draft-state.ts';
import { Specialists } from './specialists.tsx';

const PERSONAS = [
  { value: 'default', label: 'Co-founder' },
  { value: 'cfo', label: 'Finance' },
  { value: 'growth', label: 'Growth' },
  { value: 'pm', label: 'Product' },
  { value: 'aso_specialist', label: 'App store search' },
];

const VOICES: readonly Option<PreferencesPatch['personalityProfile']>[] = [
  { value: 'balanced', label: 'Balanced' },
  { value: 'blunt_advisor', label: 'Blunt advisor' },
  { value: 'friendly_mentor', label: 'Friendly mentor' },
  { value: 'indie_hacker', label: 'Indie hacker' },
  { value: 'tavik_analytical', label: 'Analytical essayist' },
  { value: 'yc_partner', label: 'Demanding investor' },
];

const MODES = [
  { value: 'read', title: 'Ask me first', blurb: 'Every change waits for your approval.' },
  {
    value: 'write',
    title: 'Do what I say',
    blurb: 'It makes the changes that you ask for in the chat. Its own ideas go by the autopilot.',
  },
] as const;

type GeneralTabProps = { draft: PreferencesPatch; onPatch: PatchPreferences };

export function GeneralTab({ draft, onPatch }: GeneralTabProps) {
  return (
    <>
      <SettingsGroup title="Character">
        <ChoiceRow
          label="Focus"
          hint="What it looks at first."
          options={PERSONAS}
          value={draft.personaPreset}
          onChange={(preset) => onPatch('personaPreset', preset)}
        />
        <ChoiceRow
          label="Voice"
          hint="How it speaks to you."
          options={VOICES}
          value={draft.personalityProfile}
          onChange={(voice) => onPatch('personalityProfile', voice)}
        />
        <SettingsRow
          label="Your instructions"
          hint="Goes with every question, such as what you are working on or what to leave alone."
          stacked
        >
          <Textarea
            aria-label="Your instructions"
            value={draft.personaPrompt ?? ''}
            onChange={(event) => onPatch('personaPrompt', event.target.value || null)}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Changes" plain>
        <RadioGrid
          options={MODES}
          value={draft.agentMode}
          onChange={(mode) => onPatch('agentMode', mode)}
        />
      </SettingsGroup>
      <SettingsGroup title="Time">
        <TimezoneRow value={draft.timezone} onChange={(zone) => onPatch('timezone', zone)} />
      </SettingsGroup>
      <Specialists draft={draft} onPatch={onPatch} />
    </>
  );
}

/** The system's list leaves out the zone that stands for none. */
const TIMEZONES = timeZoneNames();

function TimezoneRow({ value, onChange }: { value: string; onChange: (zone: string) => void }) {
  const zones = TIMEZONES.includes(value) ? TIMEZONES : [value, ...TIMEZONES];
  return (
    <ChoiceRow
      label="Time zone"
      hint="What the co-founder takes for today."
      options={zones.map((zone) => ({ value: zone, label: zone }))}
      value={value}
      onChange={onChange}
    />
  );
}
