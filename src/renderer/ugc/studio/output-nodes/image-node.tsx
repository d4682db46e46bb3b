import { asArray } from '#common/loose-values.ts';
import type { ImageModelChoice } from '#common/media-models/media-model.ts';
import { sizedStoreImageUrl } from '#renderer/data/store-links.ts';
import { Field, TextAreaField } from '#renderer/ui/field.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { useMediaModels } from '../../data/queries.ts';
import { ModelSelect } from '../../model-select.tsx';
import { inputNodes } from '../editor-store/ports.ts';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import { ChoiceField, RowField } from '../fields.tsx';
import { nodeIcon } from '../node-icons.ts';
import { MediaFrame, MediaImage, MediaPlaceholder, Thumbnails } from '../node-shell/media.tsx';
import { type NodeCardProps, StudioNodeShell, useNodeResult } from '../node-shell/shell.tsx';
import { isBusy } from '../node-shell/status.tsx';
import { imageModelOf } from '../node-specs.ts';
import type { NodeSettingsProps } from '../node-view.ts';

export function ImageNode({ id, data, selected }: NodeCardProps<'image'>) {
  const { prompt, count = 1, aspectRatio = '9:16', selectedIndex = 0 } = data;
  const result = useNodeResult(id);
  const photos = (result?.outputs ?? [])
    .filter(({ mimeType }) => mimeType.startsWith('image/'))
    .map(({ url }) => url);
  const chosen = Math.min(selectedIndex, photos.length - 1);
  const photo = photos[chosen];
  return (
    <StudioNodeShell
      kind="image"
      {...{ id, data, selected }}
      foot={
        prompt && (
          <p title={prompt} className="line-clamp-2">
            {prompt}
          </p>
        )
      }
    >
      <MediaFrame busy={isBusy(result)}>
        {photo ? (
          <MediaImage url={photo} alt={`Photo ${chosen + 1}`} />
        ) : (
          <MediaPlaceholder
            icon={nodeIcon('image', data)}
            text={`${count > 1 ? `${count} photos` : '1 photo'} · ${aspectRatio}`}
          />
        )}
      </MediaFrame>
      {photos.length > 1 && (
        <div className="p-2 pb-0">
          <Thumbnails
            shape="square"
            urls={photos}
            chosen={chosen}
            label="Use photo"
            onChoose={(next) => editNode(id, { selectedIndex: next })}
          />
        </div>
      )}
    </StudioNodeShell>
  );
}

/** One list for all that have none, so that nothing is drawn anew for it. */
const NO_SCREENS: readonly string[] = [];

const useConnectedAppScreens = (imageId: string): readonly string[] =>
  useStudioStore((graph) => {
    const app = inputNodes(graph, imageId, 'images').find(({ type }) => type === 'app');
    const urls = asArray(app?.data.screenshotUrls) as string[];
    return urls.length > 0 ? urls : NO_SCREENS;
  });

const TYPES = [
  { value: 'photo', label: 'Photo' },
  { value: 'phone-in-hand', label: 'Phone-in-hand' },
] as const;

const COUNTS = ['1', '2', '3', '4'].map((value) => ({ value, label: value }));

const RATIOS = ['9:16', '4:5', '1:1', '16:9'].map((value) => ({ value, label: value }));

/** Of one picture; where the photo edits others, of one edit. */
function imagePriceLabel(model: ImageModelChoice, isEdit: boolean): string | null {
  const price = (isEdit ? model.usdPerEdit : null) ?? model.usdPerImage;
  return price === undefined ? null : `$${formatNumber(price, 3)}`;
}

const THUMBNAIL_SIZE = 200;

export function ImageSettings({ id, data, update }: NodeSettingsProps<'image'>) {
  const isPhone = data.preset === 'phone-in-hand';
  const { data: models = [], error } = useMediaModels();
  const offered = models
    .filter((model) => model.kind === 'image')
    .filter(({ maxReferenceImages }) => !isPhone || maxReferenceImages > 0);
  const modelId = imageModelOf(data);
  const screens = useConnectedAppScreens(id);
  return (
    <>
      <ChoiceField
        label="Type"
        hint={
          isPhone
            ? 'The creator holds their phone showing the connected app screen.'
            : 'A still or first frame.'
        }
        options={TYPES}
        value={data.preset ?? 'photo'}
        onChange={(type) => update({ preset: type === 'photo' ? undefined : type })}
      />
      <RowField
        label="Model"
        hint={offered.find((model) => model.id === modelId)?.description ?? error?.message}
      >
        {(described) => (
          <ModelSelect
            {...described}
            size="default"
            className="w-full"
            models={offered}
            value={modelId}
            onChange={(model) => update({ modelId: model.id })}
            price={(model) => imagePriceLabel(model, isPhone)}
          />
        )}
      </RowField>
      {isPhone && screens.length > 0 && (
        <Field
          label="App screen"
          hint="Which App Store screenshot shows on the phone in this step."
        >
          {() => (
            <Thumbnails
              urls={screens.map((url) => sizedStoreImageUrl(url, THUMBNAIL_SIZE))}
              chosen={Math.min(data.appScreenshotIndex ?? 0, screens.length - 1)}
              label="Screenshot"
              onChoose={(appScreenshotIndex) => update({ appScreenshotIndex })}
            />
          )}
        </Field>
      )}
      <TextAreaField
        label={isPhone ? 'Setting' : 'Prompt'}
        className="min-h-20"
        placeholder={
          isPhone ? 'On the couch, showing a friend…' : 'Sitting at a desk, morning light…'
        }
        value={data.prompt}
        onChange={(text) => update({ prompt: text })}
      />
      <ChoiceField
        label="Images"
        options={COUNTS}
        value={String(data.count ?? 1)}
        onChange={(count) => update({ count: Number(count) })}
      />
      <ChoiceField
        label="Aspect ratio"
        options={RATIOS}
        value={data.aspectRatio ?? '9:16'}
        onChange={(aspectRatio) => update({ aspectRatio })}
      />
    </>
  );
}
