/** What an action would change, for whom, and who proposed it. */

import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ExternalAction } from '#common/action-schemas.ts';
import { type ProposedText, proposedTextOf } from '#common/action-types.ts';
import { capitalized } from '#common/capitalized.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { cx } from '#renderer/ui/cx.ts';
import { type ActionSource, readActionSource } from '../error-and-action-text.ts';

type Shown = { payload: ExternalAction };

type ProposedTextViewProps = { text: ProposedText | null; className?: string };

/** All of it, wherever it can be approved: what doesn't fit is scrolled. */
export function ProposedTextView({ text, className }: ProposedTextViewProps) {
  if (!text) return null;
  return (
    <div className={cx('overflow-y-auto text-label whitespace-pre-wrap wrap-anywhere', className)}>
      <TextWarning text={text} className="mb-1" />
      {text.before !== undefined && (
        <del className="mb-1 block text-faint decoration-destructive/60">
          <span className="sr-only">Before: </span>
          {beforeText(text)}
        </del>
      )}
      <ins className="block text-muted no-underline">
        {text.before !== undefined && <span className="sr-only">After: </span>}
        {text.after}
      </ins>
    </div>
  );
}

const beforeText = ({ before }: ProposedText) => (before ?? 'Not known') || 'Nothing yet';

/** Why somebody proposes it: nobody should have to open a card to find out. */
export const ProposalReason = ({ reason }: { reason: string | null }) =>
  reason && (
    <p title={reason} className="line-clamp-3 text-label wrap-anywhere text-muted">
      Why: {reason}
    </p>
  );

function TextWarning({ text: { warning }, className }: { text: ProposedText; className?: string }) {
  if (!warning) return null;
  return (
    <p className={cx('flex gap-1.5 text-warning', className)}>
      <TriangleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      {warning}
    </p>
  );
}

/** Everything that the owner agrees to, with room for it. */
export function ActionTypePayloadFull({ action: { payload } }: { action: Shown }) {
  const text = proposedTextOf(payload);
  if (!text) return null;
  if (payload.type === 'asc_review_reply') {
    return (
      <Figure caption="Review reply">
        <p className="bg-warning/5 px-3 py-2 text-warning">
          ★{payload.reviewRating} {payload.reviewTitle}
        </p>
        {text.before && (
          <p className="px-3 py-2 whitespace-pre-wrap text-muted">
            <Label>Your present reply</Label>
            {text.before}
          </p>
        )}
        <p className="px-3 py-2 whitespace-pre-wrap">
          <Label>Proposed reply ({payload.tone})</Label>
          {text.after}
        </p>
      </Figure>
    );
  }
  // Drawn as markdown, a part of it could be hidden.
  if (text.before === undefined) return <ProposedTextView text={text} />;
  const field = 'field' in payload ? payload.field.replaceAll('_', ' ') : '';
  return (
    <Figure caption={field ? `${capitalized(field)} change` : 'Change'}>
      <TextWarning text={text} className="px-3 py-2" />
      <p className="bg-destructive/5 px-3 py-2 whitespace-pre-wrap text-muted">
        <Label>Before</Label>
        {beforeText(text)}
      </p>
      <p className="bg-success/8 px-3 py-2 whitespace-pre-wrap">
        <Label>After</Label>
        {text.after}
      </p>
    </Figure>
  );
}

const Figure = ({ caption, children }: { caption: string; children: ReactNode }) => (
  <figure className="overflow-hidden rounded-control border border-border wrap-anywhere">
    <figcaption className="border-b border-border px-3 py-1.5 text-label text-muted">
      {caption}
    </figcaption>
    {children}
  </figure>
);

const Label = ({ children }: { children: ReactNode }) => (
  <span className="block text-caption text-muted">{children}</span>
);

/** For a card. */
export function SourceChip({ source }: { source: ActionSource }) {
  return (
    <span
      title={`Suggested by ${source.label}`}
      className="flex min-w-0 items-center gap-1.5 text-caption text-faint"
    >
      <SourceImage source={source} className="size-3 rounded-[3px] text-[7px]" />
      <span className="truncate">{source.isSpecialist ? source.label : 'Co-founder'}</span>
    </span>
  );
}

export function SourceBadge({ action }: { action: Shown }) {
  const source = readActionSource(action);
  return (
    <span title={source.label} className="flex min-w-0 items-center gap-1.5">
      <SourceImage
        source={source}
        className="size-4 rounded-[4px] border border-border text-[9px]"
      />
      <span className="truncate">{source.label}</span>
    </span>
  );
}

function SourceImage({ source, className }: { source: ActionSource; className: string }) {
  const look = cx('grid shrink-0 place-items-center', className);
  return source.profileImageUrl ? (
    <img src={source.profileImageUrl} alt="" className={cx(look, 'object-cover')} />
  ) : (
    <span aria-hidden className={cx(look, 'bg-muted')}>
      {sourceInitials(source.label)}
    </span>
  );
}

const sourceInitials = (label: string): string =>
  label
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join('');

/** The owner may have removed the app. */
export function AppBadge({ app, appId }: { app: UserApp | undefined; appId: string | null }) {
  if (!app) return <span className="truncate font-mono text-muted">app {appId}</span>;
  return (
    <span title={appTitle(app)} className="flex min-w-0 items-center gap-1.5">
      {app.app_icon_url && (
        <img src={app.app_icon_url} alt="" className="size-3.5 shrink-0 rounded-[3px]" />
      )}
      <span className="truncate">{appTitle(app)}</span>
    </span>
  );
}
