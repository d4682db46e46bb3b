/** When an automation writes its posts. */

export const SCHEDULE_PRESETS = [
  { value: 'mwf_9', label: 'Mon, Wed, Fri · 9:00', crons: ['0 9 * * 1,3,5'] },
  { value: 'daily_9', label: 'Daily · 9:00', crons: ['0 9 * * *'] },
  { value: 'weekdays_9', label: 'Weekdays · 9:00', crons: ['0 9 * * 1,2,3,4,5'] },
  { value: 'manual', label: 'Manual draft only', crons: [] },
] as const;

export function formatSchedule(crons: readonly string[] = []): string {
  const text = crons.join(', ');
  return SCHEDULE_PRESETS.find((preset) => preset.crons.join(', ') === text)?.label ?? text;
}
