/** One intent, over the list that it stands in or in its place. */

import { useQuery } from '@tanstack/react-query';
import { Archive, Pause, Pencil, Play } from 'lucide-react';
import { useState } from 'react';
import {
  type AiVisibilityIntent,
  type AiVisibilityModel,
  assistantLabel,
} from '#common/ai-visibility.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure, latestError } from '#renderer/ui/failure.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { AnswerDialog } from '../answer-dialog.tsx';
import { useUpdateIntent } from '../data/changes.ts';
import { intentsQuery } from '../data/queries.ts';
import { type EditedPrompt, IntentFormDialog, PromptFormDialog } from '../intent-editing.tsx';
import { TwoStepButton } from '../two-step-button.tsx';
import { IntentDetailBody } from './intent-body.tsx';

type Shown = { appId: string; country: string; model: AiVisibilityModel };

type IntentDetailSheetProps = Shown & {
  intent: AiVisibilityIntent | null;
  onClose: () => void;
};

export function IntentDetailSheet({ intent, onClose, ...shown }: IntentDetailSheetProps) {
  return (
    <Sheet open={intent !== null} onOpenChange={(open) => !open && onClose()}>
      <SheetContent className="w-full max-w-160 overflow-y-auto">
        {intent && (
          <>
            <SheetHeader>
              <SheetTitle>{intent.label}</SheetTitle>
              <SheetDescription className="line-clamp-2">
                {intent.description ?? ''}
              </SheetDescription>
              <IntentBadges intent={intent} model={shown.model} />
            </SheetHeader>
            <div className="grid gap-6 p-5">
              <IntentActions {...shown} intent={intent} onArchived={onClose} />
              <IntentWithDialogs {...shown} intent={intent} layout="sheet" />
            </div>
          </>
        )}
      </SheetContent>
    </Sheet>
  );
}

type IntentDetailPageProps = Shown & { intentId: string; onBack: () => void };

export function IntentDetailPage({ intentId, onBack, ...shown }: IntentDetailPageProps) {
  const intents = useQuery(intentsQuery(shown.appId, shown.country, shown.model));
  const back = (
    <Button variant="outline" size="sm" onClick={onBack}>
      Back to AI Visibility
    </Button>
  );
  return (
    <DashboardPageContent maxWidth="5xl">
      <QueryView
        query={intents}
        loading={<LoadingState size="page" />}
        failure="Couldn't load this intent"
        failureAction={() => back}
      >
        {(all) => {
          const intent = all.find((one) => one.intentId === intentId);
          if (!intent) {
            return (
              <EmptyState
                tone="plain"
                title="Intent not found"
                description="This intent no longer exists or was archived."
                action={back}
              />
            );
          }
          return (
            <>
              <header className="flex items-start justify-between gap-4">
                <div className="grid gap-1.5">
                  <h2 className="text-headline">{intent.label}</h2>
                  {intent.description && <p className="text-muted">{intent.description}</p>}
                  <IntentBadges intent={intent} model={shown.model} />
                </div>
                <EditIntent {...shown} intent={intent} />
              </header>
              <IntentWithDialogs {...shown} intent={intent} layout="page" />
            </>
          );
        }}
      </QueryView>
    </DashboardPageContent>
  );
}

type OfIntent = Shown & { intent: AiVisibilityIntent };

/** Null is a new prompt. */
type PromptDialog = { prompt: EditedPrompt | null };

function IntentWithDialogs({ layout, ...shown }: OfIntent & { layout: 'sheet' | 'page' }) {
  const { appId, country, intent } = shown;
  const [answerId, setAnswerId] = useState<string | null>(null);
  const [dialog, setDialog] = useState<PromptDialog | null>(null);
  return (
    <>
      <IntentDetailBody
        {...shown}
        layout={layout}
        onAnswerClick={setAnswerId}
        onAddPrompt={() => setDialog({ prompt: null })}
        onEditPrompt={(prompt) => setDialog({ prompt })}
      />
      <AnswerDialog appId={appId} answerId={answerId} onClose={() => setAnswerId(null)} />
      <PromptFormDialog
        open={dialog !== null}
        onOpenChange={() => setDialog(null)}
        {...{ appId, country }}
        intentId={intent.intentId}
        intentLabel={intent.label}
        prompt={dialog?.prompt ?? null}
      />
    </>
  );
}

function IntentBadges({
  intent: { source, status },
  model,
}: {
  intent: AiVisibilityIntent;
  model: AiVisibilityModel;
}) {
  return (
    <div className="flex gap-1.5">
      {source === 'user' && (
        <Badge size="sm" variant="outline">
          Manual
        </Badge>
      )}
      {status !== 'active' && (
        <Badge size="sm" variant="warning">
          {status}
        </Badge>
      )}
      <Badge size="sm" variant="muted">
        {assistantLabel(model)}
      </Badge>
    </div>
  );
}

function EditIntent({ appId, country, intent }: OfIntent) {
  const [isEditing, setIsEditing] = useState(false);
  return (
    <>
      <Button variant="ghost" size="sm" onClick={() => setIsEditing(true)}>
        <Pencil aria-hidden />
        Edit
      </Button>
      <IntentFormDialog
        open={isEditing}
        onOpenChange={setIsEditing}
        {...{ appId, country, intent }}
      />
    </>
  );
}

function IntentActions({ onArchived, ...shown }: OfIntent & { onArchived: () => void }) {
  const { appId, intent } = shown;
  const { intentId, status } = intent;
  const update = useUpdateIntent();
  const archive = useUpdateIntent();
  const isActive = status === 'active';
  return (
    <>
      <div className="-mx-2 flex gap-1">
        <EditIntent {...shown} />
        {status !== 'archived' && (
          <Button
            variant="ghost"
            size="sm"
            isBusy={update.isPending}
            onClick={() =>
              update.mutate({ appId, intentId, status: isActive ? 'paused' : 'active' })
            }
          >
            {isActive ? <Pause aria-hidden /> : <Play aria-hidden />}
            {isActive ? 'Pause' : 'Resume'}
          </Button>
        )}
        <TwoStepButton
          confirmLabel="Click again to confirm"
          isPending={archive.isPending}
          onConfirm={() =>
            archive.mutate({ appId, intentId, status: 'archived' }, { onSuccess: onArchived })
          }
        >
          <Archive aria-hidden />
          Archive
        </TwoStepButton>
      </div>
      <Failure what="Couldn't change the intent" error={latestError(update, archive)} />
    </>
  );
}
