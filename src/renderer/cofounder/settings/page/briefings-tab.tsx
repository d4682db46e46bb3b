/** When the co-founder writes by itself, and what its briefings are like. */

import { FIRST_SCHEDULE_CRONS } from '#common/cofounder-preferences.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import type { Option } from '#renderer/ui/choice.tsx';
import { Button, Input, Switch } from '#renderer/ui/controls.tsx';
import { SettingsGroup, SettingsRow } from '#renderer/ui/settings-page.tsx';
import type { PreferencesPatch } from '../../preferences-draft.ts';
import { AppsSubsection } from '../per-app-settings.tsx';
import { useCofounderRuntime } from '../runtime.ts';
import { ChoiceRow } from './choice-row.tsx';
import { type DailySchedule, readDailySchedule, writeDailySchedule } from './daily-schedule.ts';
import type { PatchPreferences } from './preferences-draft-state.ts';
import { PublicDiaryRow } from './public-diary-row.tsx';
import { SlackRow } from './slack-row.tsx';

const DEPTHS: readonly Option<PreferencesPatch['analysisDepth']>[] = [
  { value: 'quick', label: 'Quick' },
  { value: 'standard', label: 'Standard' },
  { value: 'deep', label: 'Deep' },
];

const LENGTHS: readonly Option<PreferencesPatch['briefingLength']>[] = [
  { value: 'short', label: 'Short' },
  { value: 'standard', label: 'Standard' },
  { value: 'detailed', label: 'Detailed' },
];

const LANGUAGES: readonly Option<PreferencesPatch['briefingLanguage']>[] = [
  { value: 'auto', label: 'Automatic' },
  { value: 'en', label: 'English' },
  { value: 'tr', label: 'Türkçe' },
  { value: 'es', label: 'Español' },
  { value: 'de', label: 'Deutsch' },
  { value: 'fr', label: 'Français' },
  { value: 'pt', label: 'Português' },
  { value: 'ja', label: '日本語' },
];

const EVENTS: readonly Option<PreferencesPatch['proactiveMode']>[] = [
  { value: 'off', label: 'Leave them out' },
  { value: 'mixed', label: 'Take them up' },
  { value: 'event_only', label: 'Write about them alone' },
];

const SEVERITIES: readonly Option<PreferencesPatch['minSignalSeverity']>[] = [
  { value: 'low', label: 'Small' },
  { value: 'medium', label: 'Medium' },
  { value: 'high', label: 'Serious' },
  { value: 'critical', label: 'Critical' },
];

type BriefingsTabProps = { draft: PreferencesPatch; onPatch: PatchPreferences };

export function BriefingsTab({ draft, onPatch }: BriefingsTabProps) {
  const changeSchedule = (schedule: DailySchedule) => {
    onPatch('scheduleCrons', writeDailySchedule(schedule));
    // The weekly one comes at the same time of day.
    const weekly = readDailySchedule(draft.portfolioScheduleCrons);
    if (!weekly) return;
    const { time } = schedule;
    onPatch('portfolioScheduleCrons', writeDailySchedule({ ...weekly, time }));
  };
  return (
    <>
      <SettingsGroup title="Schedule">
        <SettingsRow
          label={<label htmlFor="briefs-enabled">Write briefings on its own</label>}
          hint="Switched off, it writes one only when you ask for it."
        >
          <Switch
            id="briefs-enabled"
            checked={draft.enabled}
            onCheckedChange={(isOn) => onPatch('enabled', isOn)}
          />
        </SettingsRow>
        <ScheduleRows
          crons={draft.scheduleCrons}
          timezone={draft.timezone}
          onChange={changeSchedule}
        />
        <SettingsRow
          label={<label htmlFor="briefs-portfolio">Weekly review</label>}
          hint="On Mondays a look at the whole week, in place of the daily briefing."
        >
          <Switch
            id="briefs-portfolio"
            checked={draft.portfolioEnabled}
            onCheckedChange={(isOn) => onPatch('portfolioEnabled', isOn)}
          />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title="Content">
        <ChoiceRow
          label="Analysis"
          hint="The deeper it looks, the longer it takes and the more it costs."
          options={DEPTHS}
          value={draft.analysisDepth}
          onChange={(depth) => onPatch('analysisDepth', depth)}
        />
        <ChoiceRow
          label="Length"
          hint="How much there is to read."
          options={LENGTHS}
          value={draft.briefingLength}
          onChange={(length) => onPatch('briefingLength', length)}
        />
        <ChoiceRow
          label="Language"
          hint="Automatic is the one that you speak, once it is known."
          options={LANGUAGES}
          value={draft.briefingLanguage}
          onChange={(language) => onPatch('briefingLanguage', language)}
        />
        <SettingsRow
          label={<label htmlFor="briefs-revenue">Revenue</label>}
          hint="Switched off, briefings leave out money, prices and subscriptions."
        >
          <Switch
            id="briefs-revenue"
            checked={!draft.briefingExcludeTopics.includes('revenue')}
            onCheckedChange={(isOn) => onPatch('briefingExcludeTopics', isOn ? [] : ['revenue'])}
          />
        </SettingsRow>
        <EventRows draft={draft} onPatch={onPatch} />
        <SlackRow />
        <PublicDiaryRow
          isOn={draft.publicDiaryEnabled}
          onChange={(isOn) => onPatch('publicDiaryEnabled', isOn)}
        />
      </SettingsGroup>
      <SettingsGroup title="Apps">
        <AppsSubsection />
      </SettingsGroup>
    </>
  );
}

/** What was found out since the last briefing. */
function EventRows({ draft: { proactiveMode, minSignalSeverity }, onPatch }: BriefingsTabProps) {
  const runsHere = useCofounderRuntime().data?.mode === 'local';
  return (
    <>
      <ChoiceRow
        label="Events"
        hint="What stands out in between, such as a churn spike or a wave of bad reviews."
        // Only the cloud writes at any hour.
        options={EVENTS.filter(
          ({ value }) => !runsHere || value !== 'event_only' || value === proactiveMode,
        )}
        value={proactiveMode}
        onChange={(mode) => onPatch('proactiveMode', mode)}
      />
      {proactiveMode !== 'off' && (
        <ChoiceRow
          label="From which weight on"
          hint="Smaller events are left out."
          options={SEVERITIES}
          value={minSignalSeverity}
          onChange={(severity) => onPatch('minSignalSeverity', severity)}
        />
      )}
    </>
  );
}

/** As the week begins for most of them. */
const WEEK = [
  { day: 1, label: 'Mon' },
  { day: 2, label: 'Tue' },
  { day: 3, label: 'Wed' },
  { day: 4, label: 'Thu' },
  { day: 5, label: 'Fri' },
  { day: 6, label: 'Sat' },
  { day: 0, label: 'Sun' },
];

type ScheduleRowsProps = {
  crons: readonly string[];
  timezone: string;
  onChange: (schedule: DailySchedule) => void;
};

function ScheduleRows({ crons, timezone, onChange }: ScheduleRowsProps) {
  const runsHere = useCofounderRuntime().data?.mode === 'local';
  const schedule = readDailySchedule(crons);
  if (!schedule) {
    const simple = readDailySchedule(FIRST_SCHEDULE_CRONS);
    return (
      <SettingsRow
        label="Daily briefing"
        hint={crons.length > 0 ? `On a schedule of your own: ${crons.join(', ')}` : 'On no day.'}
      >
        <Button variant="outline" size="sm" onClick={() => simple && onChange(simple)}>
          Every day at {simple?.time}
        </Button>
      </SettingsRow>
    );
  }
  const { time, days } = schedule;
  const zone = timezone === ownTimeZone() ? '' : `In the time zone ${timezone}. `;
  const toggle = (day: number) =>
    onChange({
      time,
      days: days.includes(day) ? days.filter((one) => one !== day) : [...days, day],
    });
  return (
    <>
      <SettingsRow
        label={<label htmlFor="briefs-time">Time of day</label>}
        hint={
          runsHere
            ? `${zone}It takes a few minutes to write. What was missed comes as soon as Orvanta is open.`
            : `${zone}It takes a few minutes to write.`
        }
      >
        <Input
          id="briefs-time"
          type="time"
          className="w-32"
          value={time}
          onChange={(event) => event.target.value && onChange({ time: event.target.value, days })}
        />
      </SettingsRow>
      <SettingsRow label="Days">
        <fieldset className="flex gap-1" aria-label="Days">
          {WEEK.map(({ day, label }) => (
            <Button
              key={day}
              size="xs"
              variant={days.includes(day) ? 'soft' : 'ghost'}
              aria-pressed={days.includes(day)}
              // Without any day there would be nothing to switch on again.
              disabled={days.length === 1 && days.includes(day)}
              onClick={() => toggle(day)}
            >
              {label}
            </Button>
          ))}
        </fieldset>
      </SettingsRow>
    </>
  );
}
