/** Each language's draft, beside the texts that it would replace. */

import { Trash2 } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import type { AscTextField } from '#common/store-text-limits.ts';
import { localeLabel } from '#renderer/data/countries.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { LinkedText } from '#renderer/ui/linked-text.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Badge, FeedbackBanner } from '#renderer/ui/states.tsx';
import { fieldsDiffer } from '../app-versions-store.ts';
import { DraftsDialog } from '../drafts-dialog.tsx';
import { ReadOnlyText, StoreTextField } from '../store-text-field.tsx';
import { LocaleBadges, LocaleFlag } from './marks.tsx';
import { sendToStore, useLocalizationChange } from './queries.ts';
import {
  type AppLocalization,
  canDelete,
  hasDraft,
  type LocalizationFieldDef,
  type LocalizationTexts,
  STORE_ACCOUNTS,
  type StorePage,
  upsertLocalization,
  withDraft,
} from './store.ts';

type Edits = Partial<Record<AscTextField, string>>;

const SENDING: Readonly<Record<StorePlatform, string>> = {
  apple:
    'What you have changed goes into the version in preparation; if there is none, a new one is created. It goes live once you submit that version in App Store Connect. A promotional text alone shows at once.',
  google: 'What differs from the live texts takes their place as soon as Google has reviewed it.',
};

type LocalizationEditorProps = {
  store: StorePlatform;
  fields: readonly LocalizationFieldDef[];
  userAppId: string;
  userId: string;
  rows: readonly AppLocalization[];
  firstLocale: string;
  /** What the store has in a language; null where it has none. */
  pageOf: (locale: string) => StorePage | null;
  /** Null where none is in preparation. */
  nextVersion: string | null;
  /** Whether drafts can go to the store. */
  canPublish: boolean;
  /** What the store shows may be something else then. */
  onSent: () => void;
  /** Asks first. */
  onDelete: (row: AppLocalization) => void;
  onClose: () => void;
};

export function LocalizationEditor({
  store,
  fields,
  userAppId,
  userId,
  rows,
  firstLocale,
  pageOf,
  nextVersion,
  canPublish,
  onSent,
  onDelete,
  onClose,
}: LocalizationEditorProps) {
  const [active, setActive] = useState(firstLocale);
  /** By language: going from one to another loses nothing. */
  const [edits, setEdits] = useState<Record<string, Edits>>({});
  const rowOf = (locale: string) => rows.find((row) => row.locale === locale);
  const row = rowOf(active);
  const page = pageOf(active);
  /** A new draft begins with what it replaces. */
  const startOf = (locale: string) => withDraft(pageOf(locale), rowOf(locale));
  const unsavedOf = (locale: string): Edits =>
    Object.fromEntries(
      Object.entries(edits[locale] ?? {}).filter(
        ([name, text]) => text !== (startOf(locale)[name as AscTextField] ?? ''),
      ),
    );
  const unsaved = unsavedOf(active);
  const isDirty = Object.keys(unsaved).length > 0;
  const textOf = (name: AscTextField) => edits[active]?.[name] ?? startOf(active)[name] ?? '';
  const isTooLong = fields.some(({ name, limit }) => textOf(name).length > limit);

  const change = useLocalizationChange(userAppId, async ({ locale, texts, sends }: Change) => {
    if (Object.keys(texts).length > 0) {
      await upsertLocalization(userAppId, userId, locale, texts);
    }
    return sends ? sendToStore(userAppId, locale) : null;
  });
  /** Without those of the store, which may have newer ones by the time that the draft is sent. */
  const draftTexts = () =>
    Object.fromEntries(
      fields.map(({ name }) => [name, textOf(name) === (page?.[name] ?? '') ? null : textOf(name)]),
    );
  const asked = (sends: boolean) => ({
    locale: active,
    texts: isDirty ? draftTexts() : {},
    sends,
  });
  const select = (locale: string) => {
    change.reset();
    setActive(locale);
  };
  const edit = (name: AscTextField) => (text: string) => {
    if (!change.isPending) change.reset();
    setEdits({ ...edits, [active]: { ...edits[active], [name]: text } });
  };
  const hasUnsaved = Object.keys(edits).some((locale) => Object.keys(unsavedOf(locale)).length > 0);
  const started = new Set([firstLocale, active, ...Object.keys(edits)]);
  return (
    <DraftsDialog
      title="Localizations"
      description="Write each language's store texts beside the live ones."
      listLabel="Locales"
      listClassName="w-56"
      list={
        <>
          {[...started]
            .filter((locale) => !rowOf(locale))
            .map((locale) => (
              <LocaleRow
                key={locale}
                store={store}
                locale={locale}
                isActive={locale === active}
                onSelect={() => select(locale)}
              />
            ))}
          {rows.map((one) => (
            <LocaleRow
              key={one.id}
              store={store}
              locale={one.locale}
              row={one}
              isWaiting={pageOf(one.locale)?.isWaiting ?? false}
              isActive={one.locale === active}
              onSelect={() => select(one.locale)}
              onDelete={() => onDelete(one)}
            />
          ))}
        </>
      }
      footer={
        <>
          <div className="min-w-0 flex-1">
            <Failure error={change.error} otherwise="Failed to save draft." />
            {change.data && (
              <FeedbackBanner tone="success">
                <LinkedText text={change.data} />
              </FeedbackBanner>
            )}
          </div>
          {canPublish && (
            <ConfirmDialog
              trigger={
                <Button
                  variant="outline"
                  disabled={change.isPending || isTooLong || !(isDirty || (row && hasDraft(row)))}
                >
                  Send to {STORE_ACCOUNTS[store]}…
                </Button>
              }
              title={`Send the ${localeLabel(active)} texts?`}
              description={SENDING[store]}
              confirmLabel="Send"
              run={() => change.mutateAsync(asked(true)).then(onSent)}
            />
          )}
          <Button
            disabled={!isDirty}
            isBusy={change.isPending}
            onClick={() => change.mutate(asked(false))}
          >
            Save draft
          </Button>
        </>
      }
      hasUnsaved={hasUnsaved}
      isBusy={change.isPending}
      onClose={onClose}
    >
      <section
        key={active}
        aria-label="Draft"
        className="grid min-w-0 flex-1 content-start gap-3 overflow-y-auto p-5"
      >
        <PaneHeader label="Draft" badge={active} isMuted={!row || !hasDraft(row)} />
        {fields.map(({ name, label, limit, rows: lines }) => (
          <StoreTextField
            key={name}
            label={label}
            limit={limit}
            maxLength={limit}
            rows={lines}
            value={textOf(name)}
            production={page?.[name] ?? null}
            placeholder={`${label} in ${localeLabel(active)}`}
            onChange={edit(name)}
            readOnly={false}
          />
        ))}
      </section>
      <section
        aria-label="Production"
        className="grid min-w-0 flex-1 content-start gap-3 overflow-y-auto border-l border-border p-5"
      >
        <PaneHeader
          label={page?.isWaiting ? 'Next version' : 'Production'}
          badge={
            (page?.isWaiting && nextVersion) || (page ? platformLabel(store) : 'not in the store')
          }
          isMuted={!page}
        />
        {fields.map((field) => (
          <ProductionField
            key={field.name}
            field={field}
            value={page?.[field.name] ?? ''}
            draft={textOf(field.name)}
          />
        ))}
      </section>
    </DraftsDialog>
  );
}

type Change = { locale: string; texts: LocalizationTexts; sends: boolean };

type LocaleRowProps = {
  store: StorePlatform;
  locale: string;
  /** None for a language that isn't saved yet. */
  row?: AppLocalization;
  isWaiting?: boolean;
  isActive: boolean;
  onSelect: () => void;
  onDelete?: () => void;
};

function LocaleRow({
  store,
  locale,
  row,
  isWaiting = false,
  isActive,
  onSelect,
  onDelete,
}: LocaleRowProps) {
  const pressByKey = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return;
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    onSelect();
  };
  return (
    // A button may hold no other one.
    // biome-ignore lint/a11y/useSemanticElements: the button that deletes lies within.
    <div
      role="button"
      tabIndex={0}
      aria-pressed={isActive}
      onClick={onSelect}
      onKeyDown={pressByKey}
      className={cx(
        'group grid gap-1 rounded-control px-2.5 py-2 hover:bg-muted',
        isActive && 'bg-selected',
      )}
    >
      <span className="flex h-5 items-center gap-2">
        <LocaleFlag code={locale} />
        <span className="min-w-0 flex-1 truncate" title={localeLabel(locale)}>
          {localeLabel(locale)}
        </span>
        {row && canDelete(row) && onDelete && (
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label="Delete localization"
            className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100"
            onClick={(event) => {
              event.stopPropagation();
              onDelete();
            }}
          >
            <Trash2 aria-hidden />
          </Button>
        )}
      </span>
      {row ? (
        <LocaleBadges store={store} isWaiting={isWaiting} {...row} />
      ) : (
        <span className="text-caption text-muted">Not saved yet</span>
      )}
    </div>
  );
}

type PaneHeaderProps = { label: string; badge: string; isMuted: boolean };

const PaneHeader = ({ label, badge, isMuted }: PaneHeaderProps) => (
  <header className="flex items-center gap-2">
    <span className="text-muted">{label}</span>
    <Badge variant="outline" size="sm" className={cx('font-mono', isMuted && 'text-muted')}>
      {badge}
    </Badge>
  </header>
);

type ProductionFieldProps = { field: LocalizationFieldDef; value: string; draft: string };

function ProductionField({ field: { label, privateOnStore }, value, draft }: ProductionFieldProps) {
  return (
    <div className="grid gap-1">
      <span className="text-label text-muted">{label}</span>
      <ReadOnlyText
        value={value}
        isChanged={value !== '' && fieldsDiffer(draft, value)}
        missing={privateOnStore ? 'not public' : 'empty'}
      />
    </div>
  );
}
