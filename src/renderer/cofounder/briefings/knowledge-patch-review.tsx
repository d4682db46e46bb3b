/** What the co-founder would change in what the owner has written: the owner compares and decides. */

import { Bot, CalendarSearch, Lightbulb, MessagesSquare, X } from 'lucide-react';
import { useId, useState } from 'react';
import type { KnowledgePatch, PatchOrigin } from '#common/api/knowledge-patches.ts';
import { wordsOfField } from '#common/company-profile.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { Button, Label, Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure, latestError } from '#renderer/ui/failure.tsx';
import type { Icon } from '#renderer/ui/icon.ts';
import { Panel, SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { Badge, FeedbackBanner } from '#renderer/ui/states.tsx';
import {
  useApplyKnowledgePatch,
  useKnowledgePatches,
  useRejectKnowledgePatch,
} from '../data/knowledge-patches.ts';

const ORIGINS: Readonly<Record<PatchOrigin, { label: string; icon: Icon }>> = {
  run: { label: 'from a briefing', icon: Bot },
  chat: { label: 'from a conversation', icon: MessagesSquare },
  drift_audit: { label: 'from the weekly check', icon: CalendarSearch },
  fact_promotion: { label: 'from what it learned', icon: Lightbulb },
};

/** Draws nothing while nothing waits: pages live without suggestions. */
export function KnowledgePatchReview({ appId }: { appId: string | null }) {
  const patches = useKnowledgePatches(appId).data?.patches ?? [];
  if (patches.length === 0) return null;
  return (
    <section className="grid gap-3">
      <header>
        <SectionTitle>Suggested updates ({patches.length})</SectionTitle>
        <p className="text-label text-muted">
          Things your co-founder noticed that do not match what you have written here. It cannot
          change any of this on its own, and it keeps using the current version until you decide.
        </p>
      </header>
      {patches.map((patch) => (
        <PatchCard key={patch.id} patch={patch} />
      ))}
    </section>
  );
}

function describeTarget({ targetType, targetField, targetPath, targetSection }: KnowledgePatch) {
  if (targetType === 'document') {
    if (!targetPath) return 'document';
    return targetSection ? `${targetPath} › ${targetSection}` : targetPath;
  }
  const whose = targetType === 'company_profile' ? 'Company' : 'This app';
  return `${whose} · ${wordsOfField(targetField ?? '')}`;
}

/** The text that the owner wrote since, when the failure is about that. */
function conflictOf(error: Error | null): string | null {
  if (!isRefusal(error, 'PATCH_STALE')) return null;
  return String(fieldsOf(error.details).currentValue ?? '');
}

function PatchCard({ patch }: { patch: KnowledgePatch }) {
  const draftId = useId();
  const [draft, setDraft] = useState<string | null>(null);
  const apply = useApplyKnowledgePatch();
  const reject = useRejectKnowledgePatch();
  const isEditing = draft !== null;
  const isBusy = apply.isPending || reject.isPending;
  const conflict = conflictOf(apply.error);
  const origin = ORIGINS[patch.origin];
  const send = () =>
    apply.mutate({
      id: patch.id,
      force: conflict !== null,
      ...(isEditing && { value: draft }),
    });
  return (
    <Panel className="grid gap-3 bg-card">
      <header className="flex items-start justify-between gap-4">
        <div className="min-w-0">
          <h4 className="font-medium wrap-anywhere">{describeTarget(patch)}</h4>
          <p className="text-label wrap-anywhere text-muted">{patch.rationale}</p>
        </div>
        <Badge variant="muted" size="sm">
          <origin.icon aria-hidden />
          {origin.label}
        </Badge>
      </header>
      {isEditing ? (
        <div className="grid gap-1.5">
          <Label htmlFor={draftId}>Your version</Label>
          <Textarea
            id={draftId}
            rows={4}
            value={draft}
            onChange={(event) => setDraft(event.target.value)}
          />
        </div>
      ) : (
        <ValueComparison current={patch.currentValue} proposed={patch.proposedValue} />
      )}
      {conflict !== null && (
        <FeedbackBanner tone="warning">
          <p className="font-medium">You changed this after the suggestion was made</p>
          <p className="whitespace-pre-wrap text-foreground">{conflict.trim() || 'Empty'}</p>
          <p>Applying now replaces what you wrote.</p>
        </FeedbackBanner>
      )}
      <Failure error={conflict === null && latestError(apply, reject)} />
      <div className="flex flex-wrap items-center gap-2">
        <Button variant="soft" size="sm" disabled={isBusy} isBusy={apply.isPending} onClick={send}>
          {conflict !== null ? 'Apply anyway' : isEditing ? 'Save my version' : 'Apply'}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          disabled={isBusy}
          onClick={() => setDraft(isEditing ? null : patch.proposedValue)}
        >
          {isEditing ? 'Cancel edit' : 'Edit first'}
        </Button>
        <Button
          variant="ghost"
          size="sm"
          disabled={isBusy}
          isBusy={reject.isPending}
          onClick={() => reject.mutate({ id: patch.id })}
          className="ml-auto text-muted"
        >
          <X aria-hidden />
          Dismiss
        </Button>
      </div>
    </Panel>
  );
}

type ValueComparisonProps = { current: string | null; proposed: string };

function ValueComparison({ current, proposed }: ValueComparisonProps) {
  return (
    <div className="grid gap-3 sm:grid-cols-2">
      <Value label="Now">
        {current?.trim() || <span className="text-muted italic">Empty</span>}
      </Value>
      <Value label="Suggested" isNew>
        {proposed}
      </Value>
    </div>
  );
}

type ValueProps = { label: string; isNew?: boolean; children: React.ReactNode };

function Value({ label, isNew = false, children }: ValueProps) {
  return (
    <div className="grid min-w-0 content-start gap-1">
      <span className="text-label text-muted">{label}</span>
      <div
        className={cx(
          'max-h-48 overflow-y-auto rounded-control px-3 py-2 wrap-anywhere whitespace-pre-wrap',
          isNew ? 'bg-success/10' : 'bg-muted',
        )}
      >
        {children}
      </div>
    </div>
  );
}
