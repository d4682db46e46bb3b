/**
 * Days and hours as posts show them. Making a format is slow, and a calendar has hundreds of labels: each
 * is made once. A format keeps the time zone that it was made in, but computers travel: these get the
 * local time as if it were UTC.
 */

import { MINUTE_MS } from '#common/times.ts';

function labels(look: Intl.DateTimeFormatOptions): (time: Date | string) => string {
  const format = new Intl.DateTimeFormat(undefined, { ...look, timeZone: 'UTC' });
  return (given) => {
    const time = new Date(given);
    const local = time.getTime() - time.getTimezoneOffset() * MINUTE_MS;
    return Number.isNaN(local) ? '' : format.format(local);
  };
}

export const dayLabel = labels({ month: 'short', day: 'numeric' });
export const timeLabel = labels({ hour: 'numeric', minute: '2-digit' });
export const hourLabel = labels({ hour: 'numeric' });

export const postTimeLabel = (time: Date): string => `${dayLabel(time)} · ${timeLabel(time)}`;
