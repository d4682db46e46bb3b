/** All metadata versions of an app: drafts are edited against the live texts, released or deleted. */

import { useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import type { StoreListing } from '#renderer/data/store-listings.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { formatDateLong, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import {
  type AppVersion,
  deleteVersion,
  releaseVersion,
  revertVersion,
  updateVersion,
  type VersionField,
  versionFields,
  versionStatusLabel,
} from '../app-versions-store.ts';
import { DraftsDialog } from '../drafts-dialog.tsx';
import { useProductionMetadata, useReleasesChange } from './queries.ts';
import { VersionHistoryDiff } from './version-diff.tsx';
import { type VersionFieldProps, VersionFieldsPane } from './version-fields.tsx';

type EditField = VersionField | 'notes';
type Edits = Partial<Record<EditField, string>>;

const ROWS: Partial<Record<VersionField, number>> = { keywords: 2, description: 8 };

/** What differs from the stored texts. */
const unsaved = (version: AppVersion, edits: Edits = {}): Edits =>
  Object.fromEntries(
    Object.entries(edits).filter(([field, text]) => text !== (version[field as EditField] ?? '')),
  );

const isEmpty = (edits: Edits) => Object.keys(edits).length === 0;

type VersionEditorProps = {
  userAppId: string;
  platform: StorePlatform;
  /** Null while the app isn't in its store. */
  liveAppId: string | null;
  storeCountry: string;
  listing: StoreListing | null;
  versions: readonly AppVersion[];
  firstVersionId: string;
  onClose: () => void;
};

export function VersionEditor({
  userAppId,
  platform,
  liveAppId,
  storeCountry,
  listing,
  versions,
  firstVersionId,
  onClose,
}: VersionEditorProps) {
  const [selectedId, setSelectedId] = useState(firstVersionId);
  /** By version: going from one to another loses nothing. */
  const [edits, setEdits] = useState<Record<string, Edits>>({});
  const production = useProductionMetadata(liveAppId, storeCountry, listing);
  const selected = versions.find(({ id }) => id === selectedId) ?? versions[0];

  const forget = (id: string) => setEdits(({ [id]: _, ...others }) => others);
  const saveEdits = async (version: AppVersion) => {
    const texts = unsaved(version, edits[version.id]);
    if (!isEmpty(texts)) await updateVersion(version.id, texts);
  };
  const change = useReleasesChange(userAppId, async ({ run, version }: Change) => {
    await run(version);
    forget(version.id);
  });
  if (!selected) return null;

  const { status } = selected;
  const isDraft = status === 'draft';
  const changes = isDraft ? unsaved(selected, edits[selected.id]) : {};
  const textOf = (field: EditField) => changes[field] ?? selected[field] ?? '';
  const edit = (field: EditField) => (text: string) => {
    change.reset();
    setEdits({ ...edits, [selected.id]: { ...edits[selected.id], [field]: text } });
  };
  const storeFields = versionFields(platform);
  const fields = storeFields.map(
    ({ field, ...look }): VersionFieldProps => ({
      field,
      ...look,
      value: textOf(field),
      production: production[field],
      ...(isDraft && { onChange: edit(field), rows: ROWS[field] }),
    }),
  );
  const perform = (run: Change['run'], failure: string, onSuccess?: () => void) =>
    change.mutate({ run, version: selected, failure }, { onSuccess });
  const hasUnsaved = versions.some((one) => !isEmpty(unsaved(one, edits[one.id])));
  const { label } = versionStatusLabel(selected);
  const shownTexts = Object.fromEntries(
    storeFields.map(({ field }) => [field, textOf(field)]),
  ) as Record<VersionField, string>;
  return (
    <DraftsDialog
      title="Metadata versions"
      description="Edit drafts against the live texts and record releases."
      listLabel="Versions"
      listClassName="w-44"
      list={versions.map((version) => (
        <VersionEntry
          key={version.id}
          version={version}
          isSelected={version === selected}
          isUnsaved={!isEmpty(unsaved(version, edits[version.id]))}
          onSelect={() => {
            change.reset();
            setSelectedId(version.id);
          }}
        />
      ))}
      footer={
        <>
          <ConfirmDialog
            trigger={
              <Button variant="destructive" disabled={change.isPending}>
                Delete…
              </Button>
            }
            title={`Delete v${selected.version_number}?`}
            description="Its texts are gone for good. The store isn't touched."
            run={async () => {
              await change.mutateAsync({
                run: ({ id }) => deleteVersion(id),
                version: selected,
                failure: 'Failed to delete version.',
              });
              if (versions.length <= 1) onClose();
            }}
          />
          <div className="min-w-0 flex-1">
            <Failure error={change.error} otherwise={change.variables?.failure} />
          </div>
          {isDraft ? (
            <>
              <Button
                variant="outline"
                disabled={change.isPending}
                onClick={() =>
                  perform(async (version) => {
                    await saveEdits(version);
                    await releaseVersion(version.id);
                  }, 'Failed to mark as released.')
                }
              >
                Mark as released
              </Button>
              <Button
                variant={isEmpty(changes) ? 'soft' : 'default'}
                disabled={isEmpty(changes)}
                isBusy={change.isPending}
                onClick={() => perform(saveEdits, 'Failed to save draft.')}
              >
                Save draft
              </Button>
            </>
          ) : (
            <Button
              variant="outline"
              disabled={change.isPending}
              onClick={() => perform(({ id }) => revertVersion(id), 'Failed to revert to draft.')}
            >
              Revert to draft
            </Button>
          )}
        </>
      }
      hasUnsaved={hasUnsaved}
      isBusy={change.isPending && hasUnsaved}
      onClose={onClose}
    >
      <div className="min-w-0 flex-1 overflow-y-auto p-5">
        <VersionFieldsPane
          label={isDraft ? 'Draft' : 'Released'}
          versionNumber={selected.version_number}
          statusLabel={label}
          fields={fields}
          readOnly={!isDraft}
        />
        <div className="pt-4">
          <TextAreaField
            label="Notes"
            rows={3}
            readOnly={!isDraft}
            value={textOf('notes')}
            onChange={edit('notes')}
          />
        </div>
      </div>
      <div className="min-w-0 flex-1 overflow-y-auto border-l border-border p-5">
        <VersionHistoryDiff
          versionNumber={selected.version_number}
          statusLabel={label}
          fields={storeFields}
          hint={
            liveAppId
              ? `${platformLabel(platform)} could not be read. Try again later.`
              : `Mark this app as live to diff this version against ${platformLabel(platform)} metadata.`
          }
          texts={shownTexts}
          production={production}
        />
      </div>
    </DraftsDialog>
  );
}

type Change = {
  version: AppVersion;
  run: (version: AppVersion) => Promise<unknown>;
  /** Where the failure has no words of its own. */
  failure: string;
};

type VersionEntryProps = {
  version: AppVersion;
  isSelected: boolean;
  isUnsaved: boolean;
  onSelect: () => void;
};

function VersionEntry({ version, isSelected, isUnsaved, onSelect }: VersionEntryProps) {
  const { label, color } = versionStatusLabel(version);
  const changedAt =
    version.status === 'draft' ? version.updated_at : (version.released_at ?? version.updated_at);
  return (
    <button
      type="button"
      aria-current={isSelected}
      onClick={onSelect}
      className={cx(
        'grid w-full gap-0.5 rounded-control px-2.5 py-2 text-left hover:bg-muted',
        isSelected && 'bg-selected',
      )}
    >
      <span className="flex items-center gap-2">
        <strong className="font-semibold">v{version.version_number}</strong>
        <Badge variant="outline" size="sm" className="font-mono" style={{ color }}>
          {label}
        </Badge>
      </span>
      <span className="text-caption text-muted" title={formatRelativeTime(changedAt)}>
        {isUnsaved ? 'Not saved yet' : formatDateLong(changedAt)}
      </span>
    </button>
  );
}
