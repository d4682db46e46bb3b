/** Finds a product's build in the other store and adds it, so that one page shows both. */

import { useMutation } from '@tanstack/react-query';
import { type FormEvent, type ReactNode, useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { CountryCombobox } from '#renderer/data/countries.tsx';
import { useSubmittedSearch } from '#renderer/data/hosted-api/store-data.ts';
import {
  appAlreadyExists,
  liveApp,
  type StoreHit,
  StoreHitRow,
  useStoreHit,
} from '#renderer/data/store-hits.tsx';
import { parseAppStoreUrl, parsePlayStoreUrl } from '#renderer/data/store-links.ts';
import { addUserApp, getUserApps, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field, TextField } from '#renderer/ui/field.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';

const MIN_QUERY_LENGTH = 2;

type LinkPlatformDialogProps = {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The store that has no build yet. */
  targetPlatform: StorePlatform;
  productGroupId: string;
  userId: string;
  defaultCountry?: string;
  onLinked: (app: UserApp) => void;
};

export function LinkPlatformDialog({
  open,
  onOpenChange,
  targetPlatform,
  defaultCountry = 'us',
  ...product
}: LinkPlatformDialogProps) {
  const [country, setCountry] = useState(defaultCountry);
  const store = platformLabel(targetPlatform);
  // Whatever else was entered goes with the content.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Link {store} version</DialogTitle>
          <DialogDescription>
            Find this app on {store} to view both platforms on one page.
          </DialogDescription>
        </DialogHeader>
        <BuildSearch {...{ targetPlatform, country, setCountry }} {...product} />
      </DialogContent>
    </Dialog>
  );
}

/** Google Play numbers no apps: only its package name tells that a build is listed already. */
async function linkBuild(
  hit: StoreHit,
  { userId, targetPlatform, productGroupId }: Omit<BuildSearchProps, 'country' | 'setCountry'>,
): Promise<UserApp> {
  if (appAlreadyExists(hit, targetPlatform, await getUserApps(userId))) {
    throw new Error('This app is already in your list.');
  }
  return addUserApp(userId, liveApp(hit, targetPlatform, { productGroupId }));
}

type BuildSearchProps = Pick<
  LinkPlatformDialogProps,
  'targetPlatform' | 'productGroupId' | 'userId' | 'onLinked'
> & { country: string; setCountry: (country: string) => void };

function BuildSearch({ country, setCountry, ...product }: BuildSearchProps) {
  const { targetPlatform, onLinked } = product;
  const [text, setText] = useState('');
  const isGoogle = targetPlatform === 'google';
  const idIn = isGoogle ? parsePlayStoreUrl : parseAppStoreUrl;
  const { submitted, submit, search } = useSubmittedSearch(country, {
    platform: targetPlatform,
    isSearch: (words) => !idIn(words),
  });
  const named = idIn(submitted);
  const linking = useMutation({
    mutationFn: (hit: StoreHit) => linkBuild(hit, product),
    onSuccess: onLinked,
  });

  const submitText = (event: FormEvent) => {
    event.preventDefault();
    linking.reset();
    submit(text.trim());
  };
  const rowOf = (hit: StoreHit) => {
    const isLinking = linking.isPending && linking.variables.id === hit.id;
    return (
      <StoreHitRow
        key={hit.id}
        hit={hit}
        action={
          <Button
            size="sm"
            variant="outline"
            disabled={linking.isPending}
            isBusy={isLinking}
            aria-label={`Link ${hit.title}`}
            onClick={() => linking.mutate(hit)}
          >
            {isLinking ? 'Linking…' : 'Link'}
          </Button>
        }
      />
    );
  };
  return (
    <>
      <form onSubmit={submitText}>
        <Panel tone="muted" className="grid gap-3">
          <Field label="Storefront">
            {() => <CountryCombobox value={country} onValueChange={setCountry} />}
          </Field>
          <TextField
            label={`${platformLabel(targetPlatform)} app`}
            placeholder={
              isGoogle ? 'Name, package, or Play Store URL' : 'Name, Apple ID, or App Store URL'
            }
            value={text}
            onChange={setText}
          />
          <Button
            type="submit"
            variant="secondary"
            disabled={text.trim().length < MIN_QUERY_LENGTH}
            isBusy={search.isFetching}
            className="justify-self-start"
          >
            {search.isFetching ? 'Searching…' : 'Search'}
          </Button>
        </Panel>
      </form>
      <div className="max-h-72 overflow-y-auto">
        {named ? (
          <NamedBuild {...{ country, rowOf }} id={named} platform={targetPlatform} />
        ) : (
          <ul>{search.data?.map(rowOf)}</ul>
        )}
        {search.data?.length === 0 && (
          <p className="text-muted">No apps found for "{submitted}".</p>
        )}
        {search.error && (
          <p role="alert" className="text-destructive">
            Search failed. Check your connection and try again.
          </p>
        )}
      </div>
      <Failure error={linking.error} otherwise="Failed to link app." />
    </>
  );
}

type NamedBuildProps = {
  id: string;
  platform: StorePlatform;
  country: string;
  rowOf: (hit: StoreHit) => ReactNode;
};

const NamedBuild = ({ id, platform, country, rowOf }: NamedBuildProps) => (
  <ul>{rowOf(useStoreHit(id, platform, country))}</ul>
);
