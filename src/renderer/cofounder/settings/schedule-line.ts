import type { CofounderSchedulerStatus } from '#common/cofounder-messages.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import { formatWeekday } from '#renderer/ui/formatters.ts';

/** When the next brief is due, on the clocks of the owner's time zone; those of dozens of apps take hours. */
export function scheduleLine(scheduler: CofounderSchedulerStatus | null): string {
  if (!scheduler?.lastTickAt) return 'Scheduled briefs run while Orvanta is open.';
  const { briefsToCome = 0 } = scheduler;
  if (briefsToCome > 1)
    return `${briefsToCome} briefs still to come · they run while Orvanta is open.`;
  if (!scheduler.nextBrief) return 'No brief scheduled.';
  const { at, timezone } = scheduler.nextBrief;
  const [date = '', time = ''] = at.split('T');
  const weekday = formatWeekday(date);
  const isHere = timezone === ownTimeZone();
  const zone = isHere ? '' : ` ${timezone}`;
  return `Next brief: ${weekday} ${time}${zone} · runs while Orvanta is open.`;
}
