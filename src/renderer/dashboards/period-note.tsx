import type { ReactNode } from 'react';
import { PageMeta } from '#renderer/ui/layout/page.tsx';

const days = new Intl.DateTimeFormat('en-US', { dateStyle: 'medium', timeZone: 'UTC' });

/** Why the App Store's channels add up to more visits than are shown as a whole. */
export const SEARCH_AND_BROWSE = 'impressions and page views come from search and browse';

type PeriodNoteProps = {
  series: readonly { metric_date: string }[];
  /** What else the figures need to be read rightly. */
  children?: ReactNode;
};

/** Which days the figures tell of, which may be fewer than were asked for, and what their marks compare. */
export function PeriodNote({ series, children }: PeriodNoteProps) {
  const [first, last] = [series[0], series.at(-1)];
  if (!first || !last) return null;
  return (
    <PageMeta>
      {days.formatRange(Date.parse(first.metric_date), Date.parse(last.metric_date))} · arrows
      compare the second half of the period with the first
      {children && <> · {children}</>}
    </PageMeta>
  );
}
