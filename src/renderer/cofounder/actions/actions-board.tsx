/** What the co-founder wants to change: proposals to decide on, and what became of the earlier ones. */

import { Check, RotateCw, SquareKanban, Trash2, Undo2 } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import {
  isDraftReference,
  proposedTextOf,
  reasonOf,
  resolveProviderId,
} from '#common/action-types.ts';
import { getProvider } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { useSession } from '#renderer/data/session.ts';
import { type UserApp, useProductApps, useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Checkbox } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDate, formatNumber, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Pane, Properties } from '#renderer/ui/layout/bar.tsx';
import { FirstOf } from '#renderer/ui/layout/first-rows.tsx';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { LinkedText } from '#renderer/ui/linked-text.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import {
  formatCofounderError,
  formatOutcomeChip,
  isAuthError,
  type OutcomeChip,
  readActionSource,
} from '../error-and-action-text.ts';
import { useCofounderIntegrations } from '../integrations/client.ts';
import {
  CofounderLink,
  cofounderPath,
  useCofounderBreadcrumb,
  useCofounderNav,
} from '../navigation.tsx';
import { type ActionCard, COLUMNS, canBeDoneNow, resolveActionError } from './board-cards.ts';
import { ChosenActions } from './chosen-actions.tsx';
import { DelegationRunPanel } from './delegation-run-panel.tsx';
import { KanbanBoard, KanbanCard, KanbanProvider } from './kanban-board.tsx';
import { MissingConnection } from './missing-connection.tsx';
import {
  ActionTypePayloadFull,
  AppBadge,
  ProposalReason,
  ProposedTextView,
  SourceBadge,
  SourceChip,
} from './payload-views.tsx';
import { ActionReviewButtons, ActionStatusBadge, StopWrap } from './review-controls.tsx';
import { useBoard } from './use-board.ts';

const ALL = 'all';

/** `appId` is the store's. */
export function ActionsPage({ appId }: { appId: string | undefined }) {
  useCofounderBreadcrumb([{ label: 'Actions' }]);
  const { navigate } = useCofounderNav();
  const { userId } = useSession();
  const products = useProductApps(userId).data ?? [];
  const apps = useUserApps(userId).data ?? [];
  const board = useBoard(appId);
  const { byProvider } = useCofounderIntegrations();
  const [openId, setOpenId] = useState<string | null>(null);
  const open = board.cards.find(({ id }) => id === openId);
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(new Set());
  const waiting = board.cards.filter(({ column }) => column === 'proposed');
  // What is out of sight isn't decided on.
  const chosen = waiting.filter(({ id }) => chosenIds.has(id));
  const doable = board.cards.filter(
    ({ id, action }) => !board.isPending(id) && canBeDoneNow(action, byProvider),
  );

  const selected = products.find((app) => String(app.app_id) === appId);
  usePageHeaderExtension({
    extraActions: (
      <HeaderAppSelect
        apps={products}
        value={selected?.id ?? ALL}
        onChange={(rowId) => {
          const app = products.find(({ id }) => id === rowId);
          navigate({ section: 'actions', ...(app && { search: { app: String(app.app_id) } }) });
        }}
      />
    ),
    onRefresh: async () => {
      await board.query.refetch();
    },
    refreshing: board.query.isFetching,
  });

  const viewOf = (card: ActionCard) => ({
    // While it is held over another column nothing has happened yet.
    card: board.cards.find(({ id }) => id === card.id) ?? card,
    app: apps.find((app) => String(app.app_id) === card.action.app_id),
    error: board.errors[card.id] ?? resolveActionError(card.action, byProvider),
    isPending: board.isPending(card.id),
    board,
  });
  return (
    <QueryView
      query={board.query}
      loading={<BoardSkeleton />}
      failure="Couldn't load the actions"
      isEmpty={() => board.cards.length === 0}
      empty={<NoActions />}
    >
      {() => (
        <div className="@container relative flex h-full min-w-0">
          <div className="flex min-w-0 flex-1 flex-col">
            <KanbanProvider
              columns={COLUMNS}
              data={board.cards}
              onDataChange={board.arrange}
              className={BOARD}
            >
              {(column, cards) => (
                <KanbanBoard
                  key={column.id}
                  column={column}
                  count={cards.length}
                  older={board.olderIn(column.id)}
                  whereOlder={
                    column.id === 'proposed'
                      ? 'follow as you decide these.'
                      : 'are left out. Decisions has the newest 100 of each app.'
                  }
                  control={
                    column.id === 'proposed' &&
                    waiting.length > 1 && (
                      <Checkbox
                        aria-label="Choose all that wait"
                        checked={
                          chosen.length === waiting.length || (chosen.length > 0 && 'indeterminate')
                        }
                        onCheckedChange={(isChosen) =>
                          setChosenIds(new Set(isChosen ? waiting.map(({ id }) => id) : []))
                        }
                      />
                    )
                  }
                  action={
                    column.id === 'approved' &&
                    doable.length > 1 && (
                      <Button
                        variant="soft"
                        size="xs"
                        title="What failed for want of a connection that works now"
                        onClick={() =>
                          void board.reviewAll(
                            doable.map(({ id }) => id),
                            'approved',
                          )
                        }
                      >
                        <RotateCw aria-hidden />
                        Retry {formatNumber(doable.length)}
                      </Button>
                    )
                  }
                >
                  <FirstOf
                    items={cards}
                    atOnce={CARDS_AT_ONCE}
                    last={(more) => <li className="text-center">{more}</li>}
                  >
                    {(card) => (
                      <BoardCard
                        key={card.id}
                        {...viewOf(card)}
                        item={card}
                        isOpen={card.id === openId}
                        onOpen={() => setOpenId(card.id)}
                        isChosen={waiting.length > 1 ? chosen.includes(card) : undefined}
                        onChoose={() =>
                          setChosenIds(chosenIds.symmetricDifference(new Set([card.id])))
                        }
                      />
                    )}
                  </FirstOf>
                </KanbanBoard>
              )}
            </KanbanProvider>
            <ChosenActions
              actions={chosen.map(({ action }) => action)}
              review={board.reviewAll}
              onClear={() => setChosenIds(new Set())}
            />
          </div>
          {open && <ActionPane {...viewOf(open)} onClose={() => setOpenId(null)} />}
        </div>
      )}
    </QueryView>
  );
}

/** In each column. */
const CARDS_AT_ONCE = 25;

const BOARD =
  'grid min-h-0 min-w-0 flex-1 auto-cols-[minmax(11.5rem,1fr)] grid-flow-col overflow-x-auto';

const BoardSkeleton = () => (
  <div className={BOARD}>
    {COLUMNS.map(({ id }) => (
      <div key={id} className="grid content-start gap-2 border-r border-border p-2 last:border-r-0">
        <Skeleton className="mx-2 h-6 w-24" />
        <Skeleton className="h-28" />
        <Skeleton className="h-28" />
      </div>
    ))}
  </div>
);

const NoActions = () => (
  <EmptyState
    tone="plain"
    icon={SquareKanban}
    title="Nothing to decide"
    description="What your co-founder wants to change waits here for your approval. Ask it what to do next."
    action={
      <Button asChild size="sm">
        <CofounderLink href={cofounderPath({ section: 'chat' })}>Open the chat</CofounderLink>
      </Button>
    }
    className="h-full"
  />
);

type CardView = {
  card: ActionCard;
  app: UserApp | undefined;
  error: string | null;
  isPending: boolean;
  board: ReturnType<typeof useBoard>;
};

type BoardCardProps = CardView & {
  item: ActionCard;
  isOpen: boolean;
  onOpen: () => void;
  /** To be decided on with others; undefined where there are none. */
  isChosen: boolean | undefined;
  onChoose: () => void;
};

function BoardCard({ item, isOpen, onOpen, isChosen, onChoose, ...view }: BoardCardProps) {
  const { action } = view.card;
  return (
    <KanbanCard
      item={item}
      disabled={action.status !== 'proposed' || view.isPending}
      isOpen={isOpen}
      onOpen={onOpen}
      heading={
        <div className="flex items-center gap-1.5 text-caption text-faint">
          {isChosen !== undefined && view.card.column === 'proposed' && (
            <StopWrap stopPropagation className="relative mr-0.5">
              <Checkbox
                className="block"
                aria-label={`Choose ${item.name}`}
                checked={isChosen}
                onCheckedChange={onChoose}
              />
            </StopWrap>
          )}
          <AppBadge app={view.app} appId={action.app_id} />
          <span className="ml-auto shrink-0">{formatRelativeTime(action.created_at)}</span>
        </div>
      }
    >
      <ProposedTextView text={proposedTextOf(action.payload)} className="max-h-40" />
      <ProposalReason reason={reasonOf(action.payload)} />
      <SourceChip source={readActionSource(action)} />
      <CardState {...view} />
    </KanbanCard>
  );
}

/** A coding agent works on it, or has. */
const isDelegated = ({ action_type, status }: ActionCard['action']) =>
  action_type === 'engineering_delegate' && status === 'applied';

/** What can be done with it, or what came of it. */
function CardState(view: CardView) {
  const { card, error, isPending, board } = view;
  const { id, action, column } = card;
  const outcome = formatOutcomeChip(action.outcome);
  return (
    <>
      {error && <ActionError action={action} error={error} />}
      {column === 'applied' && action.result_detail && (
        <p className="text-label text-muted">
          <LinkedText text={action.result_detail} />
        </p>
      )}
      {column === 'applied' && outcome && <Outcome {...outcome} />}
      {isDelegated(action) && (
        <StopWrap stopPropagation className="relative">
          <DelegationRunPanel action={action} />
        </StopWrap>
      )}
      {action.status === 'superseded' && (
        <p className="text-label text-muted">Gave way to a newer proposal</p>
      )}
      {column === 'proposed' && <MissingConnection type={action.action_type} />}
      {column === 'proposed' && (
        <ActionReviewButtons
          stopPropagation
          className="relative"
          pending={isPending}
          onApprove={() => board.review(id, 'approved')}
          onDecline={() => board.review(id, 'rejected')}
        />
      )}
      <NextStep {...view} />
    </>
  );
}

/** For what is decided already. */
function NextStep({ card: { id, action, column }, error, isPending, board }: CardView) {
  if (column === 'approved' && (isPending || !error)) {
    return (
      <p className="flex items-center gap-1.5 text-label text-muted">
        <Spinner />
        Being carried out
      </p>
    );
  }
  const step =
    column === 'approved'
      ? { icon: RotateCw, label: 'Retry', run: () => board.review(id, 'approved') }
      : action.status === 'rejected' && column === 'rejected'
        ? { icon: Undo2, label: 'Restore', run: () => board.restore(id) }
        : null;
  if (!step) return null;
  return (
    <StopWrap stopPropagation className="relative flex gap-1">
      {column === 'approved' && error?.startsWith(OUTCOME_UNKNOWN) && (
        <Button variant="soft" size="xs" onClick={() => board.confirm(id)}>
          <Check aria-hidden />
          It was done
        </Button>
      )}
      <Button variant="soft" size="xs" isBusy={isPending} onClick={step.run}>
        <step.icon aria-hidden />
        {step.label}
      </Button>
    </StopWrap>
  );
}

const OUTCOME_TONE: Readonly<Record<OutcomeChip['tone'], string>> = {
  positive: 'text-success',
  negative: 'text-destructive',
  neutral: 'text-muted',
  pending: 'text-muted',
};

const Outcome = ({ label, tone }: OutcomeChip) => (
  <p className={cx('text-label', OUTCOME_TONE[tone])}>{label}</p>
);

type ActionErrorProps = { action: ActionCard['action']; error: string };

function ActionError({ action, error }: ActionErrorProps) {
  const provider = resolveProviderId(action.payload) ?? '';
  const text = formatCofounderError(error);
  return (
    <div className="relative grid justify-items-start gap-1 text-label wrap-anywhere">
      <p title={error} className="text-destructive">
        {text?.summary}
      </p>
      {isAuthError(error) && getProvider(provider) && (
        <StopWrap stopPropagation>
          <CofounderLink
            href={cofounderPath({ section: 'integration-detail', provider })}
            className="text-info hover:underline"
          >
            Connect {providerLabel(provider)}
          </CofounderLink>
        </StopWrap>
      )}
    </div>
  );
}

function ActionPane({ onClose, ...view }: CardView & { onClose: () => void }) {
  const { card, app, error, isPending, board } = view;
  const { id, action, column, name } = card;
  const reason = reasonOf(action.payload);
  const outcome = formatOutcomeChip(action.outcome);
  const facts: [string, ReactNode][] = [
    [
      'State',
      <ActionStatusBadge key="state" status={action.status} externalId={action.external_id} />,
    ],
    ['Proposed by', <SourceBadge key="source" action={action} />],
    ['App', <AppBadge key="app" app={app} appId={action.app_id} />],
    ['Proposed', formatDate(action.created_at)],
  ];
  if (action.reviewed_at) facts.push(['Decided', formatDate(action.reviewed_at)]);
  const hasReference = !isDelegated(action) && !isDraftReference(action.external_id);
  if (action.external_id && hasReference) facts.push(['Reference', action.external_id]);
  return (
    <Pane
      side="right"
      title={name}
      className="@max-[800px]:absolute @max-[800px]:inset-y-0 @max-[800px]:right-0"
      onClose={onClose}
    >
      <div className="grid gap-5 p-4">
        <ActionTypePayloadFull action={action} />
        {reason && <p className="text-muted">{reason}</p>}
        {error && <ActionError action={action} error={error} />}
        {action.result_detail && (
          <p>
            <LinkedText text={action.result_detail} />
          </p>
        )}
        {outcome && <Outcome {...outcome} />}
        {isDelegated(action) && <DelegationRunPanel action={action} variant="sheet" />}
        <Properties values={facts} />
        {column === 'proposed' && (
          <ActionReviewButtons
            variant="sheet"
            pending={isPending}
            onApprove={() => board.review(id, 'approved')}
            onDecline={() => board.review(id, 'rejected')}
          />
        )}
        <div className="flex gap-2">
          <NextStep {...view} />
          {action.status !== 'applied' && (
            <ConfirmDialog
              trigger={
                <Button variant="ghost" size="sm" disabled={isPending}>
                  <Trash2 aria-hidden />
                  Remove
                </Button>
              }
              title="Remove this action?"
              description="It disappears from the board and from the decision log."
              confirmLabel="Remove"
              run={() => board.remove(id)}
            />
          )}
        </div>
      </div>
    </Pane>
  );
}
