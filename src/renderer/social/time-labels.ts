/** Days and hours as posts show them. */

export const dayLabel = (time: Date | string): string =>
  new Date(time).toLocaleDateString(undefined, { month: 'short', day: 'numeric' });

export const timeLabel = (time: Date): string =>
  time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });

export const postTimeLabel = (time: Date): string => `${dayLabel(time)} · ${timeLabel(time)}`;
