/** What the co-founder would change in an app's store texts, for the owner to pick from. */

import { X } from 'lucide-react';
import { useState } from 'react';
import type {
  AppliedChange,
  AsoReview,
  FieldSuggestion,
  KeywordReason,
  ReviewedKeyword,
} from '#common/api/aso-review.ts';
import { counted } from '#common/counted.ts';
import {
  Button,
  Checkbox,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { Failure, latestError } from '#renderer/ui/failure.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { InlineError, Skeleton } from '#renderer/ui/states.tsx';
import { ProposedTextView } from '../actions/payload-views.tsx';
import { useApplyAsoReview, useAsoReview, useDismissAsoKeyword } from '../data/aso-review.ts';

export function AsoReviewPanel({ appId }: { appId: string }) {
  const query = useAsoReview(appId);
  const { data: review, isFetching, refetch } = query;
  const loadError = useLoadError(query);
  if (loadError) {
    return (
      <InlineError className="justify-start" onRetry={() => refetch()} retrying={isFetching}>
        Your store texts could not be reviewed: {loadError.message}
      </InlineError>
    );
  }
  if (!review) return <Skeleton className="h-14" />;
  const isEmpty = review.locales.length === 0 && review.counts.suggestions === 0;
  return isEmpty ? null : <Review review={review} onOpen={() => refetch()} />;
}

const FIELDS: Record<FieldSuggestion['field'], string> = {
  title: 'Title',
  subtitle: 'Subtitle',
  description: 'Description',
  promotional_text: 'Promotional text',
  whats_new: "What's new",
};

const REASONS: Record<KeywordReason, string> = {
  proposed: 'Proposed, and waits for you',
  competitor_brand: "A competitor's name, which Apple may refuse",
  duplicate_in_title: 'Counts already by your title or subtitle',
  not_searched: 'Hardly anybody searches for it',
  low_visibility: 'Your app is too far down to be seen',
  ranking_well: 'Ranks well',
  high_volume: 'Many search for it',
};

/** The lists below may have measured more since it was loaded: `onOpen` loads it again. */
function Review({ review, onOpen }: { review: AsoReview; onOpen: () => void }) {
  const [isOpen, setIsOpen] = useState(false);
  const [chosen, setLocale] = useState<string | null>(null);
  const { suggestions, good, counts } = review;
  const fields = [...suggestions.title, ...suggestions.subtitle, ...suggestions.other];
  const all = [...fields, ...suggestions.keywords];
  const locales = [...new Set([...all, ...review.locales].map(({ locale }) => locale))];
  const locale = chosen ?? all[0]?.locale ?? locales[0] ?? '';
  const inLocale = <Row extends { locale: string }>(rows: readonly Row[]) =>
    rows.filter((row) => row.locale === locale);
  const working = counts.good > 0 && `${counted(counts.good, 'live keyword')} working`;
  const open =
    counts.suggestions > 0 ? counted(counts.suggestions, 'suggestion') : 'Nothing to change';
  return (
    <DashboardPanel
      title="Store text review"
      description={[open, working].filter(Boolean).join(' · ')}
      divided={isOpen}
      action={
        <>
          {isOpen && locales.length > 1 && (
            <Select value={locale} onValueChange={setLocale}>
              <SelectTrigger size="sm" aria-label="Language" className="w-28">
                <SelectValue>{locale}</SelectValue>
              </SelectTrigger>
              <SelectContent>
                {locales.map((one) => (
                  <SelectItem key={one} value={one}>
                    {one}
                  </SelectItem>
                ))}
              </SelectContent>
            </Select>
          )}
          <Button
            variant={isOpen ? 'ghost' : 'soft'}
            size="sm"
            aria-expanded={isOpen}
            onClick={() => {
              if (!isOpen) onOpen();
              setIsOpen(!isOpen);
            }}
          >
            {isOpen ? 'Close' : 'Review'}
          </Button>
        </>
      }
    >
      {isOpen && (
        <LocaleReview
          key={locale}
          appId={review.appId}
          locale={locale}
          canWrite={review.canWrite}
          fields={inLocale(fields)}
          keywords={inLocale(suggestions.keywords)}
          good={inLocale(good)}
          live={inLocale(review.locales)[0]?.keywordField ?? ''}
        />
      )}
    </DashboardPanel>
  );
}

type LocaleReviewProps = {
  appId: string;
  locale: string;
  canWrite: boolean;
  fields: readonly FieldSuggestion[];
  keywords: readonly ReviewedKeyword[];
  good: readonly ReviewedKeyword[];
  /** The keyword field as it is in the store. */
  live: string;
};

function LocaleReview({
  appId,
  locale,
  canWrite,
  fields,
  keywords,
  good,
  live,
}: LocaleReviewProps) {
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set());
  const apply = useApplyAsoReview();
  const dismiss = useDismissAsoKeyword();
  const toggle = (id: string) => setPicked(picked.symmetricDifference(new Set([id])));
  const isPicked = ({ id }: { id: string }) => picked.has(id);
  const termsTo = (op: ReviewedKeyword['op']) =>
    keywords.filter((row) => row.op === op && isPicked(row)).map(({ keyword }) => keyword);
  const count = [...fields, ...keywords].filter(isPicked).length;
  const hasChoice = fields.length + keywords.length > 0;
  const judged = new Set([...keywords, ...good].map(({ keyword }) => keyword));
  const unjudged = live
    .split(',')
    .map((term) => term.trim())
    .filter((term) => term && !judged.has(term));
  const onApply = () =>
    apply.mutate(
      {
        appId,
        locale,
        add: termsTo('add'),
        remove: termsTo('remove'),
        fieldActionIds: fields.filter(isPicked).map(({ actionId }) => actionId),
      },
      { onSuccess: () => setPicked(new Set()) },
    );
  return (
    <>
      <ul aria-label="Suggestions" className="max-h-96 divide-y divide-border overflow-y-auto">
        {fields.map((row) => (
          <li key={row.id} className="flex items-start gap-3 px-4 py-2.5">
            <Pick
              label={FIELDS[row.field]}
              isPicked={isPicked(row)}
              onToggle={() => toggle(row.id)}
            />
            <div className="grid min-w-0 flex-1 gap-1">
              <span className="font-medium">{FIELDS[row.field]}</span>
              <ProposedTextView text={{ before: row.current, after: row.proposed }} />
              {row.rationale && <span className="text-label text-faint">{row.rationale}</span>}
            </div>
          </li>
        ))}
        {keywords.map((row) => (
          <KeywordRow
            key={row.id}
            row={row}
            isPicked={isPicked(row)}
            onToggle={() => toggle(row.id)}
            isDismissing={dismiss.isPending && dismiss.variables.keyword === row.keyword}
            onDismiss={() => dismiss.mutate({ appId, locale, keyword: row.keyword })}
          />
        ))}
      </ul>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2 border-t border-border px-4 py-2.5 text-label text-muted">
        {hasChoice && (
          <Button
            variant="soft"
            size="sm"
            disabled={count === 0}
            isBusy={apply.isPending}
            onClick={onApply}
          >
            {count > 0 ? `Apply ${counted(count, 'change')}` : 'Apply'}
          </Button>
        )}
        {apply.data && <Outcome {...apply.data} />}
        {hasChoice && !apply.data && (
          <span>
            {canWrite
              ? 'What you pick goes to the store with your next version.'
              : 'Keywords that you pick wait among your actions until you approve them.'}
          </span>
        )}
        <Failure error={latestError(apply, dismiss)} />
        {good.length > 0 && (
          <p className="basis-full">
            Working:{' '}
            {good
              .map(({ keyword, rank }) => (rank === null ? keyword : `${keyword} #${rank}`))
              .join(', ')}
          </p>
        )}
        {unjudged.length > 0 && (
          <p className="basis-full">
            Not judged yet: {unjudged.join(', ')}. Track them below, and they are measured.
          </p>
        )}
      </div>
    </>
  );
}

type PickProps = { label: string; isPicked: boolean; onToggle: () => void };

const Pick = ({ label, isPicked, onToggle }: PickProps) => (
  <Checkbox
    className="mt-0.5 block"
    aria-label={`Pick ${label}`}
    checked={isPicked}
    onCheckedChange={onToggle}
  />
);

type KeywordRowProps = Omit<PickProps, 'label'> & {
  row: ReviewedKeyword;
  isDismissing: boolean;
  onDismiss: () => void;
};

function KeywordRow({ row, isPicked, onToggle, isDismissing, onDismiss }: KeywordRowProps) {
  const { keyword, op, reason, rank, popularity } = row;
  return (
    <li className="flex items-center gap-3 px-4 py-1.5">
      <Pick label={keyword} isPicked={isPicked} onToggle={onToggle} />
      <span className="w-14 shrink-0 text-label text-muted">{op === 'add' ? 'Add' : 'Remove'}</span>
      <span className="w-44 shrink-0 truncate font-medium" title={keyword}>
        {keyword}
      </span>
      <span className="min-w-0 flex-1 truncate text-label text-muted">{REASONS[reason]}</span>
      <span className="w-24 text-right text-label text-muted tabular-nums">
        {popularity === null ? '—' : `Popularity ${popularity}`}
      </span>
      <span className="w-12 text-right text-label tabular-nums">
        {rank === null ? '—' : `#${rank}`}
      </span>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label={`Don't suggest ${keyword} again`}
        title="Don't suggest this again"
        isBusy={isDismissing}
        onClick={onDismiss}
      >
        <X aria-hidden />
      </Button>
    </li>
  );
}

const STATUS: Record<AppliedChange['status'], string> = {
  applied: 'Sent to the store.',
  approved: 'Approved.',
  queued: 'Waits for your approval among your actions.',
  failed: 'That did not work.',
};

function Outcome({ results, skipped }: { results: AppliedChange[]; skipped: string[] }) {
  return (
    <span role="status" className="grid gap-0.5">
      {results.map(({ actionId, status, detail, error }) =>
        status === 'failed' ? (
          <InlineError key={actionId}>{error ?? STATUS.failed}</InlineError>
        ) : (
          <span key={actionId}>{detail ?? STATUS[status]}</span>
        ),
      )}
      {skipped.length > 0 && <span>No room in the field for {skipped.join(', ')}.</span>}
    </span>
  );
}
