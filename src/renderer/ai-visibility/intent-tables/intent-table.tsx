/** Tracked intents, as one assistant sees them. A press on a row opens it. */

import { ChevronRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type {
  AiVisibilityApp,
  AiVisibilityIntent,
  AiVisibilityModel,
} from '#common/ai-visibility.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import type { Sorting } from '#renderer/ui/layout/sort-head.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useUpdateIntent } from '../data/changes.ts';
import { IntentDetailSheet } from '../intent-detail/intent-detail.tsx';
import { type EditedIntent, IntentFormDialog, RowActionMenu } from '../intent-editing.tsx';
import { AppTile, StoreLink, wholePct, YouBadge } from '../reference/pieces.tsx';

type IntentTableProps = {
  appId: string;
  country: string;
  model: AiVisibilityModel;
  /** Undefined while they load. */
  intents: readonly AiVisibilityIntent[] | undefined;
  /** The store's id of the owner's app. */
  ownerTrackId: string | null;
  title?: string;
  description?: string;
  action?: ReactNode;
  /** Where no row is left. */
  empty?: ReactNode;
};

/** Empty until the owner asks for an order: then it is that of the list. */
type Column = '' | 'label' | 'visibilityPct' | 'sentimentPct' | 'positionAvg' | 'promptsTotal';

const SHOWN_APPS = 3;

function sorted(
  intents: readonly AiVisibilityIntent[],
  { key, isDescending }: Sorting<Column>,
): readonly AiVisibilityIntent[] {
  if (!key) return intents;
  const sign = isDescending ? -1 : 1;
  if (key === 'label') {
    return intents.toSorted((one, other) => sign * one.label.localeCompare(other.label));
  }
  const last = isDescending ? Number.NEGATIVE_INFINITY : Number.POSITIVE_INFINITY;
  return intents.toSorted((one, other) => sign * ((one[key] ?? last) - (other[key] ?? last) || 0));
}

export function IntentTable(props: IntentTableProps) {
  const { appId, country, model, intents, ownerTrackId, empty, ...heading } = props;
  const [sorting, setSorting] = useState<Sorting<Column>>({ key: '', isDescending: false });
  const [openId, setOpenId] = useState<string | null>(null);
  const [edited, setEdited] = useState<EditedIntent | null>(null);
  const update = useUpdateIntent();
  const isPending = (id: string) => update.isPending && update.variables.intentId === id;
  return (
    <>
      <Failure what="Couldn't change the intent" error={update.error} />
      <DashboardTablePanel {...heading}>
        <DataTable
          columns={[
            {
              title: 'Intent',
              className: 'max-w-85',
              sortKey: 'label',
              cell: (intent) => <IntentName intent={intent} />,
            },
            {
              title: 'Visibility',
              numeric: true,
              sortKey: 'visibilityPct',
              startsDescending: true,
              cell: ({ visibilityPct }) =>
                visibilityPct === null ? <Unknown /> : wholePct(visibilityPct),
            },
            {
              title: 'Sentiment',
              numeric: true,
              sortKey: 'sentimentPct',
              startsDescending: true,
              cell: ({ sentimentPct }) => (
                <Hinted
                  hint={
                    sentimentPct === null
                      ? 'No mentions in the latest scan window'
                      : 'Average sentiment when your app is mentioned in this intent'
                  }
                >
                  {sentimentPct === null ? <Unknown /> : wholePct(sentimentPct)}
                </Hinted>
              ),
            },
            {
              title: 'Position',
              numeric: true,
              sortKey: 'positionAvg',
              cell: ({ positionAvg }) =>
                positionAvg === null ? (
                  <Unknown />
                ) : (
                  <Hinted hint="Average rank when your app appears (1 = first recommendation)">
                    {formatNumber(positionAvg, 1)}
                  </Hinted>
                ),
            },
            {
              title: 'Prompts',
              numeric: true,
              sortKey: 'promptsTotal',
              startsDescending: true,
              cell: ({ promptsTotal }) => promptsTotal,
            },
            {
              title: 'Top apps',
              cell: ({ topApps }) => <TopApps apps={topApps} ownerTrackId={ownerTrackId} />,
            },
            {
              title: 'Actions',
              isTitleHidden: true,
              className: 'w-16',
              cell: ({ intentId, label, description, status }) => (
                <span className="flex items-center justify-end gap-1">
                  <RowActionMenu
                    name={label}
                    status={status}
                    isPending={isPending(intentId)}
                    onEdit={() => setEdited({ intentId, label, description })}
                    onPause={() => update.mutate({ appId, intentId, status: 'paused' })}
                    onResume={() => update.mutate({ appId, intentId, status: 'active' })}
                    onArchive={() => update.mutateAsync({ appId, intentId, status: 'archived' })}
                  />
                  <ChevronRight aria-hidden className="size-3.5 text-faint" />
                </span>
              ),
            },
          ]}
          rows={intents && sorted(intents, sorting)}
          keyOf={({ intentId }) => intentId}
          onOpen={({ intentId }) => setOpenId(intentId)}
          sorting={sorting}
          onSort={setSorting}
          empty={empty ?? 'No intents yet.'}
        />
      </DashboardTablePanel>
      <IntentDetailSheet
        {...{ appId, country, model }}
        intent={intents?.find(({ intentId }) => intentId === openId) ?? null}
        onClose={() => setOpenId(null)}
      />
      <IntentFormDialog
        open={edited !== null}
        onOpenChange={() => setEdited(null)}
        {...{ appId, country }}
        intent={edited}
      />
    </>
  );
}

function IntentName({ intent }: { intent: AiVisibilityIntent }) {
  const { label, description, source, status } = intent;
  return (
    <>
      <span className="flex items-center gap-1.5 text-body font-medium">
        <span className="truncate" title={label}>
          {label}
        </span>
        {source === 'user' && (
          <Badge size="sm" variant="outline">
            Manual
          </Badge>
        )}
        {status !== 'active' && (
          <Badge size="sm" variant="outline" className="capitalize">
            {status}
          </Badge>
        )}
      </span>
      {description && (
        <span className="line-clamp-2 whitespace-normal text-muted">{description}</span>
      )}
    </>
  );
}

export const Unknown = () => <span className="text-muted">—</span>;

const Hinted = ({ hint, children }: { hint: string; children: ReactNode }) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <span>{children}</span>
    </TooltipTrigger>
    <TooltipContent>{hint}</TooltipContent>
  </Tooltip>
);

type TopAppsProps = { apps: readonly AiVisibilityApp[]; ownerTrackId: string | null };

function TopApps({ apps, ownerTrackId }: TopAppsProps) {
  if (apps.length === 0) return <Unknown />;
  return (
    <ol className="grid gap-0.5">
      {apps.slice(0, SHOWN_APPS).map((app, place) => {
        const isOwn = app.isOwnerApp || (app.trackId !== null && app.trackId === ownerTrackId);
        return (
          <li key={app.trackId ?? app.name}>
            <StoreLink
              trackId={app.trackId}
              title={app.name}
              className="flex max-w-48 items-center gap-1.5"
            >
              <span className="w-2.5 text-faint tabular-nums">{place + 1}</span>
              <AppTile app={app} isOwner={isOwn} className="size-4" />
              <span className="truncate">{app.name}</span>
              {isOwn && <YouBadge />}
            </StoreLink>
          </li>
        );
      })}
      {apps.length > SHOWN_APPS && <li className="text-faint">+{apps.length - SHOWN_APPS} more</li>}
    </ol>
  );
}
