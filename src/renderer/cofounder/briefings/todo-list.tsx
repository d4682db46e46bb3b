/** What a briefing advises, each to be taken over, asked about or looked at. */

import { ArrowRight, Check, Plus } from 'lucide-react';
import type { PrioritizedAction } from '#common/daily-report-schemas.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';
import { useCreateCommitment, useOpenCommitments } from '../data/ledger.ts';
import { useCofounderNav } from '../navigation.tsx';
import { askCofounderNav } from '../overview/chat-page.tsx';
import { appTabLink, categoryName } from './app-tab-link.ts';

const PRIORITY: Readonly<Record<PrioritizedAction['priority'], BadgeVariant>> = {
  critical: 'destructive',
  high: 'warning',
  medium: 'muted',
  low: 'muted',
};

/** The same for texts that differ in letter case and white space. */
const comparable = (text: string) => text.replace(/\s+/g, ' ').trim().toLowerCase();

const askAboutActionPrompt = ({ action }: PrioritizedAction) =>
  `About today's briefing: "${action}". Walk me through exactly how to do this, step by step, and draft anything I'd need to paste.`;

type BriefingTodoListProps = { appId: string; actions: readonly PrioritizedAction[] };

export function BriefingTodoList({ appId, actions }: BriefingTodoListProps) {
  const { data } = useOpenCommitments(appId);
  const promised = new Set(data?.commitments.map(({ body }) => comparable(body)));
  return (
    <Panel tone="default" padding="none">
      <ol aria-label="To do" className="divide-y divide-border">
        {actions.map((action, index) => (
          <TodoEntry
            key={action.action}
            appId={appId}
            action={action}
            place={index + 1}
            isOnList={promised.has(comparable(action.action))}
          />
        ))}
      </ol>
    </Panel>
  );
}

type TodoEntryProps = {
  appId: string;
  action: PrioritizedAction;
  place: number;
  isOnList: boolean;
};

function TodoEntry({ appId, action, place, isOnList }: TodoEntryProps) {
  const { category, priority, rationale, estimatedImpact, goalContribution, effort } = action;
  return (
    <li className="grid grid-cols-[1.5rem_1fr] gap-x-2 p-4">
      <span className="text-muted tabular-nums">{place}</span>
      <div className="grid gap-1">
        <p className="flex items-start justify-between gap-4 font-medium">
          {action.action}
          <span className="mt-0.5 flex shrink-0 items-center gap-1.5">
            {!appTabLink(appId, category) && (
              <span className="text-caption font-normal text-faint">{categoryName(category)}</span>
            )}
            {effort && (
              <Badge size="sm" variant="outline">
                effort {effort}
              </Badge>
            )}
            <Badge size="sm" variant={PRIORITY[priority]} className="uppercase">
              {priority}
            </Badge>
          </span>
        </p>
        <p className="text-muted">{rationale}</p>
        {estimatedImpact && <p className="text-success">Impact: {estimatedImpact}</p>}
        {goalContribution && <p>🎯 {goalContribution}</p>}
        <TodoControls appId={appId} action={action} isOnList={isOnList} />
      </div>
    </li>
  );
}

function TodoControls({ appId, action, isOnList }: Omit<TodoEntryProps, 'place'>) {
  const { navigate, openLink } = useCofounderNav();
  const { mutate, isPending, error } = useCreateCommitment();
  const link = openLink && appTabLink(appId, action.category);
  return (
    <div className="mt-2 flex flex-wrap items-center gap-2">
      {isOnList ? (
        <span className="flex items-center gap-1.5 text-label text-success">
          <Check aria-hidden className="size-3.5" />
          On your list. Your co-founder will check in on it.
        </span>
      ) : (
        <Button
          variant="outline"
          size="xs"
          isBusy={isPending}
          onClick={() => mutate({ appId, body: action.action, source: 'briefing' })}
        >
          <Plus aria-hidden />
          Add to my to-dos
        </Button>
      )}
      <Button
        variant="ghost"
        size="xs"
        onClick={() => navigate(askCofounderNav(appId, askAboutActionPrompt(action)))}
      >
        Ask co-founder
      </Button>
      {link && (
        <Button variant="ghost" size="xs" onClick={() => openLink(link.target)}>
          {link.label}
          <ArrowRight aria-hidden />
        </Button>
      )}
      <Failure error={error} what="Couldn't add it" />
    </div>
  );
}
