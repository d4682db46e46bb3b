/** Finds an app in a store, by its name, its link or its id. */

import { type UseQueryResult, useQuery } from '@tanstack/react-query';
import { Search } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { InlineError, LoadingState } from '#renderer/ui/states.tsx';
import { CountryCombobox } from './countries.tsx';
import { searchApps } from './hosted-api/store-data.ts';
import { type StoreHit, useStoreHit } from './store-hits.tsx';
import { parseAppStoreUrl, parsePlayStoreUrl } from './store-links.ts';

const MIN_QUERY_LENGTH = 2;

/** Where the app is looked for. */
export type StorePlace = { platform: StorePlatform; country: string };

type StoreAppFinderProps = {
  place: StorePlace;
  onPlaceChange: (place: StorePlace) => void;
  rowOf: (hit: StoreHit) => ReactNode;
  /** Between the search and what it finds. */
  children?: ReactNode;
};

export function StoreAppFinder({ place, onPlaceChange, rowOf, children }: StoreAppFinderProps) {
  const { platform, country } = place;
  const [query, setQuery] = useState('');
  const [submitted, setSubmitted] = useState('');
  const id = platform === 'google' ? parsePlayStoreUrl(submitted) : parseAppStoreUrl(submitted);

  function submit(event: FormEvent) {
    event.preventDefault();
    const text = query.trim();
    if (text.length >= MIN_QUERY_LENGTH) setSubmitted(text);
  }

  return (
    <div className="grid gap-3">
      <div className="flex flex-wrap items-center justify-between gap-2">
        <PlatformSelect
          value={platform}
          options={['apple', 'google']}
          onChange={(next) => onPlaceChange({ ...place, platform: next })}
        />
        <CountryCombobox
          value={country}
          onValueChange={(next) => onPlaceChange({ ...place, country: next })}
        />
      </div>
      <form onSubmit={submit} className="flex gap-2">
        <Input
          autoFocus
          aria-label="App to add"
          placeholder={
            platform === 'google'
              ? 'Name, Google Play link or package name'
              : 'Name, App Store link or app id'
          }
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <Button type="submit" variant="secondary">
          <Search aria-hidden />
          Search
        </Button>
      </form>
      {children}
      <div className="grid min-h-48 content-start">
        {id && <NamedApp id={id} platform={platform} country={country} rowOf={rowOf} />}
        {submitted && !id && (
          <SearchResults query={submitted} platform={platform} country={country} rowOf={rowOf} />
        )}
      </div>
    </div>
  );
}

type ResultsProps = {
  platform: StorePlatform;
  country: string;
  rowOf: (hit: StoreHit) => ReactNode;
};

function SearchResults(props: ResultsProps & { query: string }) {
  const { query, platform, country } = props;
  const search = useQuery({
    queryKey: ['desktop-search-apps', query, country, platform],
    queryFn: () => searchApps(query, platform, country),
    staleTime: 60_000,
    retry: false,
  });
  const count = search.data?.length;
  return (
    <>
      <p role="status" className="sr-only">
        {count !== undefined && `${count || 'No'} ${count === 1 ? 'app' : 'apps'} found`}
      </p>
      <SearchAnswer search={search} {...props} />
    </>
  );
}

type SearchAnswerProps = Pick<ResultsProps, 'platform' | 'rowOf'> & {
  query: string;
  search: UseQueryResult<StoreHit[]>;
};

function SearchAnswer({ query, platform, rowOf, search }: SearchAnswerProps) {
  if (search.isError) {
    return (
      <div className="grid gap-3 py-10 text-center">
        <InlineError onRetry={search.refetch} retrying={search.isFetching}>
          {search.error.message}
        </InlineError>
        {platform === 'google' && (
          <p className="text-label text-muted">
            Without a search, enter the app's Google Play link or package name.
          </p>
        )}
      </div>
    );
  }
  if (!search.data) return <LoadingState size="sm" label="Searching…" />;
  if (search.data.length === 0) {
    return <p className="py-10 text-center text-muted">No app found for “{query}”.</p>;
  }
  return <ul className="max-h-86 overflow-y-auto">{search.data.map(rowOf)}</ul>;
}

function NamedApp({ id, platform, country, rowOf }: ResultsProps & { id: string }) {
  return <ul>{rowOf(useStoreHit(id, platform, country))}</ul>;
}
