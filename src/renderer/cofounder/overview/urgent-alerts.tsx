/** What happens to the apps just now: it stands above all that can wait. */

import { ChevronRight, CircleAlert } from 'lucide-react';
import type { BriefingSummary } from '#common/api/runs.ts';
import { DAY_MS } from '#common/times.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { panelVariants } from '#renderer/ui/layout/panel.tsx';
import { CofounderLink, cofounderPath } from '../navigation.tsx';

/** While the co-founder rests nobody says that it is over. */
const TOLD_FOR_DAYS = 7;

const isUrgent = ({ urgentAlerts }: BriefingSummary) => urgentAlerts.length > 0;
const dayOf = (briefing: BriefingSummary) => new Date(briefing.created_at).toDateString();

/** Of the newest briefings, which come newest first: each app's last word counts. */
export function urgentOf(briefings: readonly BriefingSummary[], now: Date): BriefingSummary[] {
  const lastWords = briefings.filter(
    ({ app_id: appId }, place) =>
      briefings.findIndex((briefing) => briefing.app_id === appId) === place,
  );
  const oldest = now.getTime() - TOLD_FOR_DAYS * DAY_MS;
  return lastWords.filter(
    (briefing) => isUrgent(briefing) && Date.parse(briefing.created_at) >= oldest,
  );
}

/** Newest day first, and of each day those with something urgent. */
export const urgentFirst = (briefings: readonly BriefingSummary[]): BriefingSummary[] =>
  briefings.toSorted((one, other) =>
    dayOf(one) === dayOf(other)
      ? Number(isUrgent(other)) - Number(isUrgent(one))
      : Date.parse(other.created_at) - Date.parse(one.created_at),
  );

type UrgentAlertsProps = {
  briefings: readonly BriefingSummary[];
  apps: ReadonlyMap<string, UserApp>;
};

/** Each leads to the briefing that explains it. */
export const UrgentAlerts = ({ briefings, apps }: UrgentAlertsProps) => (
  <ul
    aria-label="Urgent"
    className={cx(
      panelVariants({ tone: 'destructive', padding: 'none' }),
      'divide-y divide-destructive/30',
    )}
  >
    {briefings.map(({ id, app_id: appId, urgentAlerts, created_at: createdAt }) => {
      const app = apps.get(appId ?? '');
      return (
        <li key={id}>
          <CofounderLink
            href={cofounderPath({ section: 'report-detail', reportId: id })}
            className="grid w-full grid-cols-[1rem_1fr_auto] gap-x-3 px-3 py-3 transition-colors hover:bg-destructive/10"
          >
            <CircleAlert aria-hidden className="mt-0.5 size-4 text-destructive" />
            <span className="grid min-w-0 gap-2">
              <span className="text-label text-destructive">
                Urgent · {app ? appTitle(app) : `App ${appId}`}
              </span>
              {urgentAlerts.map(({ title, detail }) => (
                <span key={title} className="grid gap-0.5">
                  <b className="font-medium">{title}</b>
                  <span className="line-clamp-2 text-label text-muted">{detail}</span>
                </span>
              ))}
            </span>
            <span className="flex items-center gap-1.5 self-start text-label text-muted">
              <time dateTime={createdAt} title={formatDate(createdAt)}>
                {formatRelativeTime(createdAt)}
              </time>
              <ChevronRight aria-hidden className="size-3.5" />
            </span>
          </CofounderLink>
        </li>
      );
    })}
  </ul>
);
