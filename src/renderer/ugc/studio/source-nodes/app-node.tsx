import { AppWindow } from 'lucide-react';
import { useEffect, useState } from 'react';
import { parseAppStoreUrl, sizedStoreImageUrl } from '#renderer/data/store-links.ts';
import { Input } from '#renderer/ui/controls.tsx';
import { Picker, PickerField } from '#renderer/ui/overlays/picker.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { AppIconThumb, InlineError } from '#renderer/ui/states.tsx';
import { useAppScreenshots, useStudioApps } from '../../data/queries.ts';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import type { NodeData } from '../node-data.ts';
import { MediaFrame, MediaImage, MediaPlaceholder, Thumbnails } from '../node-shell/media.tsx';
import { type NodeCardProps, StudioNodeShell } from '../node-shell/shell.tsx';

const THUMBNAIL_SIZE = 200;
const FRAME_HEIGHT = 256;

export function AppNode({ id, data, selected }: NodeCardProps<'app'>) {
  const { appId = null, name, iconUrl, screenshotUrls = [], selectedIndex = 0 } = data;
  const { isFetching, error, refetch } = useStoreListing(id, data);
  const chosen = Math.min(selectedIndex, screenshotUrls.length - 1);
  const picture = screenshotUrls[chosen];
  return (
    <StudioNodeShell kind="app" {...{ id, data, selected }}>
      <div className="grid grid-cols-1 gap-2 p-3">
        <AppPicker id={id} appId={appId} name={name} />
        <PastedApp id={id} />
      </div>
      {appId && (
        <MediaFrame height={FRAME_HEIGHT}>
          {picture ? (
            <MediaImage url={picture} alt={`Screenshot ${chosen + 1}`} />
          ) : isFetching ? (
            <Spinner />
          ) : error ? (
            <InlineError className="p-4" onRetry={() => void refetch()}>
              {error.message}
            </InlineError>
          ) : (
            <MediaPlaceholder
              icon={AppWindow}
              text="No App Store screenshots found for this app."
            />
          )}
        </MediaFrame>
      )}
      <div className="grid grid-cols-1 gap-2 p-3 empty:hidden">
        {screenshotUrls.length > 1 && (
          <Thumbnails
            urls={screenshotUrls.map((url) => sizedStoreImageUrl(url, THUMBNAIL_SIZE))}
            chosen={chosen}
            label="Use screenshot"
            onChoose={(next) => editNode(id, { selectedIndex: next })}
          />
        )}
        {iconUrl && (
          <p className="flex items-center gap-2">
            <AppIconThumb src={iconUrl} isLive size="xs" className="size-5" />
            <span title={name ?? undefined} className="truncate font-medium">
              {name}
            </span>
          </p>
        )}
        {!appId && (
          <p className="flex items-center gap-2 text-label text-muted">
            <AppWindow aria-hidden className="size-4 shrink-0" />
            Screenshots come from the App Store listing.
          </p>
        )}
      </div>
    </StudioNodeShell>
  );
}

/** The node follows the listing; a name from the user's own list of apps stays. */
function useStoreListing(id: string, data: NodeData<'app'>) {
  const { appId = null, name, iconUrl, screenshotUrls } = data;
  const query = useAppScreenshots(appId);
  const listing = query.data;
  useEffect(() => {
    if (!listing || listing.appId !== appId) return;
    const isKnown =
      listing.iconUrl === (iconUrl ?? null) &&
      JSON.stringify(listing.screenshotUrls) === JSON.stringify(screenshotUrls);
    if (isKnown) return;
    useStudioStore.getState().updateNodeData(id, {
      screenshotUrls: listing.screenshotUrls,
      iconUrl: listing.iconUrl,
      ...(!name && { name: listing.name }),
    });
  }, [id, listing, appId, name, iconUrl, screenshotUrls]);
  return query;
}

const NO_PICTURES = { screenshotUrls: [], selectedIndex: 0 };

type AppPickerProps = { id: string; appId: string | null; name: string | null | undefined };

function AppPicker({ id, appId, name }: AppPickerProps) {
  const { data: apps = [], isLoading, error } = useStudioApps();
  const none = error ? "Couldn't load your apps" : 'No App Store apps yet';
  const offer = apps.length > 0 ? 'Pick an app' : none;
  const listed = apps.find((app) => app.appId === appId);
  const pick = (chosen: string) => {
    const app = apps.find((one) => one.appId === chosen);
    editNode(id, {
      appId: chosen || null,
      name: app?.name ?? null,
      iconUrl: app?.iconUrl ?? null,
      ...NO_PICTURES,
    });
  };
  return (
    <Picker
      name="App"
      choices={apps.map((app) => ({ value: app.appId, label: app.name, icon: app.iconUrl }))}
      value={appId}
      onChoose={pick}
    >
      <PickerField
        aria-label="App"
        placeholder={isLoading ? 'Loading apps…' : offer}
        disabled={apps.length === 0}
        className="nodrag w-full"
      >
        {appId && (listed?.name ?? name ?? 'Pick an app')}
      </PickerField>
    </Picker>
  );
}

function PastedApp({ id }: { id: string }) {
  const [text, setText] = useState('');
  const appId = parseAppStoreUrl(text);
  const take = () => {
    if (!appId) return;
    editNode(id, { appId, name: null, iconUrl: null, ...NO_PICTURES });
    setText('');
  };
  return (
    <Input
      aria-label="App Store link or ID"
      aria-invalid={text.trim() !== '' && !appId}
      className="nodrag text-label"
      placeholder="…or paste an App Store link or ID"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={take}
      onKeyDown={({ key }) => {
        if (key === 'Enter') take();
      }}
    />
  );
}
