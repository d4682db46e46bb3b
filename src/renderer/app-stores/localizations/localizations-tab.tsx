/** An app's store texts in every language: what is live, and what the owner writes next. */

import { Languages } from 'lucide-react';
import { useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { localeLabel } from '#renderer/data/countries.tsx';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { FrameHeading } from '#renderer/ui/layout/panel.tsx';
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#renderer/ui/overlays/alert-dialog.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, Skeleton, Spinner } from '#renderer/ui/states.tsx';
import { LocalePicker } from './locale-picker.tsx';
import { LocalizationEditor } from './localization-editor.tsx';
import { LocalizationsTable } from './localizations-table.tsx';
import {
  isNotConnected,
  useLiveTexts,
  useLocalizationChange,
  useLocalizations,
} from './queries.ts';
import {
  type AppLocalization,
  deleteLocalization,
  hasDraft,
  type LocalizationTexts,
  localizationFields,
  STORE_ACCOUNTS,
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
  const live = useLiveTexts(app.id, app.is_live);
  const [opened, openEditor] = useState<string | null>(null);
  const [asked, setAsked] = useState<AppLocalization | null>(null);
  const removing = useLocalizationChange(app.id, deleteLocalization);
  const { data: rows = [] } = list;

  /** From the store, else as they were last taken over from there. */
  const productionOf = (locale: string): LocalizationTexts | null => {
    const texts = live.data?.find((one) => one.locale === locale);
    if (texts) {
      const { promotionalText: promotional_text, whatsNew: whats_new, ...others } = texts;
      return { ...others, promotional_text, whats_new };
    }
    const row = rows.find((one) => one.locale === locale);
    return row && !hasDraft(row) ? row : null;
  };
  return (
    <div className="flex flex-col gap-4">
      <FrameHeading
        title="Localizations"
        description="The store page in each language: draft the next texts beside the live ones."
        action={
          <>
            {live.isFetching && (
              <span className="flex items-center gap-2 text-label text-muted">
                <Spinner />
                Reading the live texts…
              </span>
            )}
            <PlatformSelect
              size="sm"
              value={store}
              options={builds.map((build) => normalizePlatform(build.platform))}
              onChange={onPlatformChange}
            />
            <LocalePicker existingLocales={rows.map(({ locale }) => locale)} onPick={openEditor} />
          </>
        }
      />
      {live.error && (
        <FeedbackBanner tone="warning">
          {isNotConnected(live.error)
            ? `Connect ${STORE_ACCOUNTS[store]} in the settings to see the live texts here.`
            : `The live texts can't be read just now: ${live.error.message}`}
        </FeedbackBanner>
      )}
      <QueryView
        query={list}
        loading={<Skeleton className="h-40" />}
        failure="Couldn't load localizations"
        dense
        isEmpty={(all) => all.length === 0}
        empty={
          live.isFetching ? (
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
            rows={all}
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
          productionOf={productionOf}
          canPublish={app.is_live && !isNotConnected(live.error)}
          onSent={live.refetch}
          onDelete={setAsked}
          onClose={() => openEditor(null)}
        />
      )}
      <AlertDialog
        open={asked !== null}
        onOpenChange={(isOpen) => !isOpen && !removing.isPending && setAsked(null)}
      >
        <AlertDialogContent size="sm">
          <AlertDialogHeader>
            <AlertDialogTitle>
              Delete the {localeLabel(asked?.locale ?? '')} draft?
            </AlertDialogTitle>
            <AlertDialogDescription>
              Its texts are gone for good. The store isn't touched.
            </AlertDialogDescription>
          </AlertDialogHeader>
          {removing.error && <FeedbackBanner>{removing.error.message}</FeedbackBanner>}
          <AlertDialogFooter>
            <AlertDialogCancel disabled={removing.isPending}>Cancel</AlertDialogCancel>
            <Button
              type="button"
              variant="destructive"
              disabled={removing.isPending}
              onClick={() =>
                asked && removing.mutate(asked.id, { onSuccess: () => setAsked(null) })
              }
            >
              {removing.isPending && <Spinner />}
              Delete
            </Button>
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    </div>
  );
}
