import { ChevronRight } from 'lucide-react';
import type { BriefingSummary } from '#common/api/runs.ts';
import { capitalized } from '#common/capitalized.ts';
import { AppIcon } from '#renderer/data/app-labels.tsx';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { CofounderLink, cofounderPath } from '../navigation.tsx';

/** "Weekly portfolio", "On request". */
export function cadenceInWords(cadence: string | null): string {
  const words = cadence === 'adhoc' ? 'on request' : (cadence ?? 'briefing').replaceAll('_', ' ');
  return capitalized(words);
}

export const appsById = (apps: readonly UserApp[]): ReadonlyMap<string, UserApp> =>
  new Map(apps.map((app) => [String(app.app_id), app]));

type BriefingEntryProps = {
  briefing: BriefingSummary;
  /** Undefined for one that the owner has removed since. */
  app: UserApp | undefined;
};

/** One of a list; leads to the whole briefing. */
export function BriefingEntry({ briefing, app }: BriefingEntryProps) {
  const { id, cadence, headline, created_at: createdAt } = briefing;
  const appId = briefing.app_id ?? '';
  return (
    <li>
      <CofounderLink
        href={cofounderPath({ section: 'report-detail', reportId: id })}
        className="-mx-2 grid w-[calc(100%+1rem)] grid-cols-[1.5rem_1fr_auto] items-center gap-x-3 rounded-control px-2 py-3 transition-colors hover:bg-muted/50"
      >
        <AppIcon app={app} appId={appId} />
        <span className="grid min-w-0 gap-0.5">
          <span className="line-clamp-2 font-medium">{headline || 'Untitled briefing'}</span>
          <span className="truncate text-label text-muted">
            {app ? appTitle(app) : `App ${appId}`} · {cadenceInWords(cadence)}
          </span>
        </span>
        <span className="flex items-center gap-1.5 text-label text-faint">
          <time dateTime={createdAt} title={formatDate(createdAt)}>
            {formatRelativeTime(createdAt)}
          </time>
          <ChevronRight aria-hidden className="size-3.5" />
        </span>
      </CofounderLink>
    </li>
  );
}
