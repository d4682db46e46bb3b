/** What an app is called in the user's list, when it went live, and the stores that its builds are in. */

import { useMutation } from '@tanstack/react-query';
import { type FormEvent, useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { useSubmittedSearch } from '#renderer/data/hosted-api/store-data.ts';
import { type StoreHit, StoreHitRow } from '#renderer/data/store-hits.tsx';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import {
  appTitle,
  normalizePlatform,
  type UserApp,
  type UserAppChange,
  updateUserApp,
} from '#renderer/data/user-apps.ts';
import { AppStore, GooglePlay } from '#renderer/ui/brand-marks.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { Badge } from '#renderer/ui/states.tsx';

type AppSettingsTabProps = {
  userId: string;
  app: UserApp;
  /** All builds of the product, `app` among them. */
  builds: readonly UserApp[];
  storeCountry: string;
  onAppsChanged: () => Promise<void>;
  /** The app turned out to be one that is listed already: that row stands for both now. */
  onAppMerged: (rowId: string) => void;
  /** Asks first. */
  onRemoveBuild: (build: UserApp) => void;
  onLinkPlatform?: (platform: StorePlatform) => void;
};

export function AppSettingsTab({
  userId,
  app,
  builds,
  storeCountry,
  onAppsChanged,
  onAppMerged,
  onRemoveBuild,
  onLinkPlatform,
}: AppSettingsTabProps) {
  const update = async (change: UserAppChange) => {
    const saved = await updateUserApp(userId, app.app_id, { rowId: app.id, ...change });
    await onAppsChanged();
    if (saved.id !== app.id) onAppMerged(saved.id);
  };
  return (
    <div className="mx-auto grid w-full max-w-3xl gap-4">
      <IdentityPanel app={app} update={update} />
      {!app.is_live && <GoLivePanel {...{ app, storeCountry, update }} />}
      <BuildsPanel {...{ builds, onRemoveBuild, onLinkPlatform }} />
    </div>
  );
}

type ChangeProps = { app: UserApp; update: (change: UserAppChange) => Promise<void> };

const IDENTITY = [
  { member: 'appName', column: 'app_name', label: 'Name' },
  { member: 'subtitle', column: 'subtitle', label: 'Subtitle' },
  { member: 'developerName', column: 'developer_name', label: 'Developer' },
  { member: 'bundleId', column: 'bundle_id', label: 'Bundle ID' },
] as const;

const NO_EDITS: Partial<Record<(typeof IDENTITY)[number]['member'], string>> = {};

function IdentityPanel({ app, update }: ChangeProps) {
  const [edits, setEdits] = useUnsaved(`app ${app.id}`, NO_EDITS);
  const save = useMutation({
    mutationFn: async () => {
      // What was emptied isn't sent: afterwards the field shows again what is stored.
      const given = Object.entries(edits).filter(([, text]) => text.trim() !== '');
      if (given.length > 0) await update(Object.fromEntries(given));
    },
    onSuccess: () => setEdits({}),
  });
  const submit = (event: FormEvent) => {
    event.preventDefault();
    save.mutate();
  };
  const isDirty = Object.keys(edits).length > 0;
  return (
    <DashboardPanel title="Identity" className="bg-card">
      <form onSubmit={submit} className="grid grid-cols-2 gap-3 p-4">
        {IDENTITY.map(({ member, column, label }) => (
          <TextField
            key={member}
            label={label}
            value={edits[member] ?? app[column] ?? ''}
            onChange={(text) => setEdits({ ...edits, [member]: text })}
          />
        ))}
        <Failure error={save.error} otherwise="Failed to save changes." className="col-span-full" />
        <Button
          type="submit"
          disabled={!isDirty}
          isBusy={save.isPending}
          className="col-span-full justify-self-end"
        >
          Save
        </Button>
      </form>
    </DashboardPanel>
  );
}

const MIN_QUERY_LENGTH = 2;

/** Google Play knows an app by its package name alone; the row keeps the number that it has. */
function publishedAs(hit: StoreHit, app: UserApp): UserAppChange {
  const isGoogle = normalizePlatform(app.platform) === 'google';
  const appId = Number(hit.id);
  return {
    appName: hit.title,
    developerName: hit.developer,
    ...(hit.iconUrl && { appIconUrl: hit.iconUrl }),
    isLive: true,
    ...(isGoogle
      ? { storeAppId: hit.storeAppId ?? String(hit.id) }
      : appId !== app.app_id && { newAppId: appId }),
  };
}

/** The number that an entry begins with, or null. */
function leadingAppleId(text: string): number | null {
  return Number(/^\d+/.exec(text.trim())?.[0]) || null;
}

function GoLivePanel({ app, storeCountry, update }: ChangeProps & { storeCountry: string }) {
  const [text, setText] = useState('');
  const [appleId, setAppleId] = useState('');
  const platform = normalizePlatform(app.platform);
  const { submitted, submit, search } = useSubmittedSearch(storeCountry, { platform });
  const markLive = useMutation({
    mutationFn: async (hit: StoreHit | null) => {
      if (hit) return update(publishedAs(hit, app));
      const id = leadingAppleId(appleId);
      if (!id) {
        throw new Error('Enter the numeric Apple ID from App Store Connect, e.g. 1234567890.');
      }
      return update({ isLive: true, ...(id !== app.app_id && { newAppId: id }) });
    },
  });
  const error = markLive.error ?? search.error;
  const submitName = (event: FormEvent) => {
    event.preventDefault();
    markLive.reset();
    if (text.trim().length >= MIN_QUERY_LENGTH) submit(text.trim());
  };
  const submitId = (event: FormEvent) => {
    event.preventDefault();
    markLive.mutate(null);
  };
  return (
    <DashboardPanel
      title="Published?"
      description="Find the app in its store, and what the store knows of it shows here."
      className="bg-card"
      bodyClassName="grid gap-3 p-4"
    >
      <form onSubmit={submitName} className="flex gap-2">
        <Input
          aria-label="Published app"
          placeholder="Name in the store"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" variant="secondary" isBusy={search.isFetching}>
          {search.isFetching ? 'Searching…' : 'Search'}
        </Button>
      </form>
      {search.data?.length === 0 && <p className="text-muted">No apps found for "{submitted}".</p>}
      {search.data && search.data.length > 0 && (
        <ul className="max-h-72 overflow-y-auto">
          {search.data.map((hit) => (
            <StoreHitRow
              key={hit.id}
              hit={hit}
              action={
                <Button
                  size="sm"
                  variant="outline"
                  disabled={markLive.isPending}
                  aria-label={`This is it: ${hit.title}`}
                  onClick={() => markLive.mutate(hit)}
                >
                  This is it
                </Button>
              }
            />
          ))}
        </ul>
      )}
      {platform === 'apple' && (
        <form onSubmit={submitId} className="flex gap-2">
          <Input
            aria-label="Apple ID"
            placeholder="Or its Apple ID, e.g. 1234567890"
            value={appleId}
            onChange={(event) => setAppleId(event.target.value)}
          />
          <Button type="submit" variant="secondary" disabled={markLive.isPending}>
            Mark as live
          </Button>
        </form>
      )}
      <Failure error={error} otherwise="Failed to update app." />
    </DashboardPanel>
  );
}

/** The row's page in its store; null for an app that is in none. */
export function appUrlForUserApp({
  platform,
  store_app_id,
}: Pick<UserApp, 'platform' | 'store_app_id'>): string | null {
  if (!store_app_id) return null;
  const id = encodeURIComponent(store_app_id);
  return normalizePlatform(platform) === 'google'
    ? `https://play.google.com/store/apps/details?id=${id}`
    : `https://apps.apple.com/app/id${id}`;
}

const STORES = { apple: AppStore, google: GooglePlay };

type BuildsPanelProps = Pick<AppSettingsTabProps, 'builds' | 'onRemoveBuild' | 'onLinkPlatform'>;

function BuildsPanel({ builds, onRemoveBuild, onLinkPlatform }: BuildsPanelProps) {
  const platforms = builds.map((build) => normalizePlatform(build.platform));
  const missing = (['apple', 'google'] as const).filter((store) => !platforms.includes(store));
  return (
    <DashboardPanel
      title="Store builds"
      className="bg-card"
      bodyClassName="divide-y divide-border"
      action={
        onLinkPlatform &&
        missing.map((platform) => (
          <Button
            key={platform}
            variant="outline"
            size="sm"
            onClick={() => onLinkPlatform(platform)}
          >
            Link {platformLabel(platform)}
          </Button>
        ))
      }
    >
      {builds.map((build) => (
        <BuildRow key={build.id} build={build} onRemove={() => onRemoveBuild(build)} />
      ))}
    </DashboardPanel>
  );
}

function BuildRow({ build, onRemove }: { build: UserApp; onRemove: () => void }) {
  const platform = normalizePlatform(build.platform);
  const StoreMark = STORES[platform];
  const address = build.is_live && appUrlForUserApp(build);
  return (
    <div className="flex items-center gap-3 px-4 py-2.5">
      <StoreMark className="size-5 shrink-0" />
      <span className="grid min-w-0 flex-1">
        <span className="flex items-center gap-2">
          <span className="truncate font-medium">{appTitle(build)}</span>
          <Badge variant="muted" size="sm">
            {platformLabel(platform)}
          </Badge>
        </span>
        <span className="truncate text-label text-muted">
          {build.is_live ? build.store_app_id || build.app_id : 'Not published yet'}
        </span>
      </span>
      {address && (
        <Button asChild variant="ghost" size="sm">
          <a href={address} target="_blank" rel="noreferrer">
            Store page
          </a>
        </Button>
      )}
      <Button variant="ghost" size="sm" className="text-destructive" onClick={onRemove}>
        Remove
      </Button>
    </div>
  );
}
