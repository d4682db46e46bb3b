/** Puts a keyword on the list: its text, its storefront, and the app whose rank is wanted. */

import { ChevronDown, Plus } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { CountryCombobox } from '#renderer/data/countries.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Picker } from '#renderer/ui/overlays/picker.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { Badge, InlineError } from '#renderer/ui/states.tsx';
import { AppPicture } from './marks.tsx';
import { useAddKeyword, useRefreshAll } from './queries.ts';
import type { TrackableApp } from './trackable-apps.ts';

type AddKeywordProps = { apps: readonly TrackableApp[]; onAdded: () => Promise<void> };

export function AddKeyword({ apps, onAdded }: AddKeywordProps) {
  const [keyword, setKeyword] = useState('');
  const [country, setCountry] = useState('us');
  const [chosen, setChosen] = useState<TrackableApp | null>(null);
  const [store, setStore] = useState<StorePlatform>('apple');
  const adding = useAddKeyword();
  const add = (event: FormEvent) => {
    event.preventDefault();
    const app = chosen && { appStoreId: chosen.appStoreId, appName: chosen.name };
    const platform = chosen?.platform ?? store;
    const clear = () => {
      setKeyword('');
      return onAdded();
    };
    adding.mutate({ keyword, country, platform, ...app }, { onSuccess: clear });
  };
  return (
    <form onSubmit={add} className="flex min-w-0 flex-wrap items-center gap-2">
      <Input
        aria-label="Keyword"
        placeholder="Track a keyword…"
        value={keyword}
        onChange={(event) => {
          setKeyword(event.target.value);
          adding.reset();
        }}
        className="h-7 w-48"
      />
      <CountryCombobox value={country} onValueChange={setCountry} triggerClassName="w-40" />
      <AppDropdown apps={apps} value={chosen} onChange={setChosen} />
      {!chosen && (
        <PlatformSelect size="sm" value={store} options={['apple', 'google']} onChange={setStore} />
      )}
      <Button type="submit" variant="soft" size="sm" disabled={!keyword.trim() || adding.isPending}>
        <Plus aria-hidden />
        Track
      </Button>
      <Failure error={adding.error} />
    </form>
  );
}

type AppDropdownProps = {
  apps: readonly TrackableApp[];
  /** Null where the competing apps alone are wanted. */
  value: TrackableApp | null;
  onChange: (app: TrackableApp | null) => void;
};

const POOL_ONLY = 'none';

export function AppDropdown({ apps, value, onChange }: AppDropdownProps) {
  return (
    <Picker
      name="App"
      first={{ value: POOL_ONLY, label: 'No app (track pool only)' }}
      choices={apps.map((app) => ({
        value: app.key,
        label: app.name,
        icon: app.iconUrl,
        note: (
          <Badge variant="muted" size="sm" className="ml-auto">
            {app.platform === 'google' ? 'Play' : 'iOS'}
          </Badge>
        ),
      }))}
      value={value?.key ?? POOL_ONLY}
      onChoose={(key) => onChange(apps.find((app) => app.key === key) ?? null)}
    >
      <Button variant="secondary" size="sm" aria-label="App" className="max-w-48">
        {value && <AppPicture src={value.iconUrl} className="size-4" />}
        <span className="truncate">{value?.name ?? 'No app (optional)'}</span>
        <ChevronDown aria-hidden className="text-muted" />
      </Button>
    </Picker>
  );
}

/** Checks everything that is tracked; says what could not be checked. */
export function RefreshAll({ progress }: { progress: { done: number; total: number } | null }) {
  const refreshing = useRefreshAll();
  const isRunning = progress !== null || refreshing.isPending;
  const { failed = 0, total = 0, failure = null } = refreshing.data ?? {};
  return (
    <>
      {failed > 0 && !isRunning && (
        <InlineError>
          {failed} of {total} could not be checked: {failure}
        </InlineError>
      )}
      <Button
        variant="outline"
        size="sm"
        disabled={isRunning}
        onClick={() => refreshing.mutate(undefined)}
      >
        {isRunning
          ? `Checking ${progress ? `${progress.done} / ${progress.total}` : '…'}`
          : 'Refresh all'}
      </Button>
    </>
  );
}
