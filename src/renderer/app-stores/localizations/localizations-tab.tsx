/** An app's store texts in every language: what is live, and what the owner writes next. */

import { Languages } from 'lucide-react';
import { useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { localeLabel } from '#renderer/data/countries.tsx';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { FrameHeading } from '#renderer/ui/layout/panel.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { EmptyState, FeedbackBanner, Skeleton } from '#renderer/ui/states.tsx';
import { LocalePicker } from './locale-picker.tsx';
import { LocalizationEditor } from './localization-editor.tsx';
import { LocalizationsTable } from './localizations-table.tsx';
import {
  isNotConnected,
  useLocalizationChange,
  useLocalizations,
  useStorePages,
} from './queries.ts';
import {
  type AppLocalization,
  deleteLocalization,
  hasDraft,
  localizationFields,
  STORE_ACCOUNTS,
  type StorePage,
  withDraft,
} from './store.ts';

type LocalizationsTabProps = {
  userId: string;
  /** The build whose texts these are. */
  app: UserApp;
  /** All of the product's. */
  builds: readonly UserApp[];
  onPlatformChange: (platform: StorePlatform) => void;
};

export function LocalizationsTab({ userId, app, builds, onPlatformChange }: LocalizationsTabProps) {
  const list = useLocalizations(app.id);
  const store = normalizePlatform(app.platform);
  const fields = localizationFields(store);
  const inStore = useStorePages(app.id, app.is_live);
  const [opened, openEditor] = useState<string | null>(null);
  const [asked, setAsked] = useState<AppLocalization | null>(null);
  const removing = useLocalizationChange(app.id, deleteLocalization);
  const { data: rows = [] } = list;

  /** From the store, else as they were last taken over from there. */
  const pageOf = (locale: string): StorePage | null => {
    const page = inStore.data?.pages.find((one) => one.locale === locale);
    const row = rows.find((one) => one.locale === locale);
    const kept = row && !hasDraft(row) && { ...row, isWaiting: row.status === 'waiting' };
    return page ?? (kept || null);
  };
  const isWaiting = ({ locale }: AppLocalization) => pageOf(locale)?.isWaiting ?? false;
  const nextVersion = inStore.data?.nextVersion;
  usePageHeaderExtension({
    extraActions: (
      <>
        <PlatformSelect
          size="sm"
          value={store}
          options={builds.map((build) => normalizePlatform(build.platform))}
          onChange={onPlatformChange}
        />
        <LocalePicker existingLocales={rows.map(({ locale }) => locale)} onPick={openEditor} />
      </>
    ),
  });
  return (
    <div className="flex flex-col gap-4">
      <FrameHeading
        title="Localizations"
        description="The store page in each language: draft the next texts beside the live ones."
        action={
          inStore.isFetching && (
            <span className="flex items-center gap-2 text-label text-muted">
              <Spinner />
              Reading the live texts…
            </span>
          )
        }
      />
      {inStore.error && (
        <FeedbackBanner tone="warning">
          {isNotConnected(inStore.error)
            ? `Connect ${STORE_ACCOUNTS[store]} in the settings to see the live texts here.`
            : `The live texts can't be read just now: ${inStore.error.message}`}
        </FeedbackBanner>
      )}
      {nextVersion && (
        <FeedbackBanner tone="warning">
          {rows.some(isWaiting) ? 'Texts marked "Next version" go live with' : 'Next comes'} version{' '}
          {nextVersion}: {inStore.data?.nextStep}.
        </FeedbackBanner>
      )}
      <QueryView
        query={list}
        loading={<Skeleton className="h-40" />}
        failure="Couldn't load localizations"
        dense
        isEmpty={(all) => all.length === 0}
        empty={
          inStore.isFetching ? (
            <Skeleton className="h-40" />
          ) : (
            <EmptyState
              icon={Languages}
              tone="dashed"
              title="No localizations yet"
              description="Add a language to write its store texts."
            />
          )
        }
      >
        {(all) => (
          <LocalizationsTable
            store={store}
            fields={fields}
            rows={all.map((row) => ({ ...row, ...withDraft(pageOf(row.locale), row) }))}
            isWaiting={isWaiting}
            onOpen={openEditor}
            onDelete={setAsked}
          />
        )}
      </QueryView>
      {opened && (
        <LocalizationEditor
          store={store}
          fields={fields}
          userAppId={app.id}
          userId={userId}
          rows={rows}
          firstLocale={opened}
          pageOf={pageOf}
          nextVersion={nextVersion ?? null}
          canPublish={app.is_live && !isNotConnected(inStore.error)}
          onSent={inStore.refetch}
          onDelete={setAsked}
          onClose={() => openEditor(null)}
        />
      )}
      <ConfirmDialog
        isOpen={asked !== null}
        onClose={() => setAsked(null)}
        title={`Delete the ${localeLabel(asked?.locale ?? '')} draft?`}
        description="Its texts are gone for good. The store isn't touched."
        run={() => asked && removing.mutateAsync(asked.id)}
      />
    </div>
  );
}
