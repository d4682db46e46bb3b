import { DEFAULT_VIDEO_MODEL } from '#common/media-models/catalogue.ts';
import { fitDuration } from '#common/media-models/costs.ts';
import type { VideoModelChoice } from '#common/media-models/media-model.ts';
import { DEFAULT_VOICE_PIPELINE, VOICE_PIPELINES } from '#common/media-models/voices.ts';
import { DEFAULT_CLIP_SECONDS } from '#common/studio-graph.ts';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { videoPriceLabel } from '../../data/prices.ts';
import { useMediaModels } from '../../data/queries.ts';
import { ModelSelect } from '../../model-select.tsx';
import { ChoiceField, RowField, ToggleRow, VoicePicker } from '../fields.tsx';
import type { NodeData } from '../node-data.ts';
import { nodeIcon } from '../node-icons.ts';
import { MediaFrame, MediaPlaceholder, MediaVideo } from '../node-shell/media.tsx';
import { type NodeCardProps, StudioNodeShell, useNodeResult } from '../node-shell/shell.tsx';
import { isBusy } from '../node-shell/status.tsx';
import type { NodeSettingsProps } from '../node-view.ts';
import { MotionBeatsField } from '../source-nodes/shot-fields.tsx';
import { SpeedField } from './sound-nodes.tsx';

const FRAME_HEIGHT = 288;

const secondsOf = ({ preset, durationSec }: NodeData<'video'>): number =>
  durationSec ?? DEFAULT_CLIP_SECONDS[preset ?? 'talking'];

function summaryOf(data: NodeData<'video'>): string {
  const { preset, aspectRatio = '9:16', audio, voice } = data;
  const length = `${aspectRatio} · ${secondsOf(data)}s`;
  if (preset === 'reaction') return `${length} · ${audio ? 'with sound' : 'silent'}`;
  return voice === 'veo'
    ? `${length} · model's own voice`
    : `${aspectRatio} · ElevenLabs voice · length follows the script`;
}

export function VideoNode({ id, data, selected }: NodeCardProps<'video'>) {
  const result = useNodeResult(id);
  const clip = result?.outputs.find(({ mimeType }) => mimeType.startsWith('video/'));
  return (
    <StudioNodeShell kind="video" {...{ id, data, selected }}>
      <MediaFrame busy={isBusy(result)} height={FRAME_HEIGHT}>
        {clip ? (
          <MediaVideo url={clip.url} />
        ) : (
          <MediaPlaceholder icon={nodeIcon('video', data)} text={summaryOf(data)} />
        )}
      </MediaFrame>
    </StudioNodeShell>
  );
}

const TYPES = [
  { value: 'talking', label: 'Talking clip' },
  { value: 'reaction', label: 'Reaction' },
] as const;

const VOICES = [
  { value: 'elevenlabs', label: 'ElevenLabs' },
  { value: 'veo', label: "The model's own" },
] as const;

const PIPELINES = VOICE_PIPELINES.map(({ id, label }) => ({ value: id as string, label }));

const RATIOS = ['9:16', '16:9'].map((value) => ({ value, label: value }));

/** With a spoken track the clip is made from it, and what the video model would do doesn't count. */
export function VideoSettings({ id, data, update }: NodeSettingsProps<'video'>) {
  const isReaction = data.preset === 'reaction';
  const isVoiced = !isReaction && data.voice !== 'veo';
  const pipeline = data.voicePipeline ?? DEFAULT_VOICE_PIPELINE;
  return (
    <>
      <ChoiceField
        label="Type"
        options={TYPES}
        value={data.preset ?? 'talking'}
        onChange={(type) =>
          update(
            type === 'reaction'
              ? { preset: type, durationSec: DEFAULT_CLIP_SECONDS.reaction, audio: false }
              : { preset: undefined, durationSec: DEFAULT_CLIP_SECONDS.talking, audio: true },
          )
        }
      />
      <TextAreaField
        label={isReaction ? 'Reaction' : 'Direction'}
        className="min-h-20"
        placeholder={
          isReaction
            ? 'Shocked, hand over mouth, then a slow grin…'
            : 'Leans in, smiles at the end…'
        }
        value={data.prompt}
        onChange={(text) => update({ prompt: text })}
      />
      {!isReaction && (
        <ChoiceField
          label="Voice"
          hint={
            isVoiced
              ? "ElevenLabs speaks the script in the creator's voice; the clip is as long as the speech."
              : 'The video model speaks the script in a voice of its own.'
          }
          options={VOICES}
          value={isVoiced ? 'elevenlabs' : 'veo'}
          onChange={(voice) => update({ voice })}
        />
      )}
      {isVoiced && (
        <>
          <ChoiceField
            label="Made with"
            options={PIPELINES}
            value={pipeline}
            onChange={(voicePipeline) => update({ voicePipeline })}
          />
          <VoicePicker
            hint="Used when the connected creator has no voice set."
            value={data.voiceId}
            onChange={(voiceId) => update({ voiceId })}
          />
          <SpeedField value={data.speed} onChange={(speed) => update({ speed })} />
        </>
      )}
      {(!isVoiced || pipeline === 'veo-lipsync') && (
        <ModelFields data={data} update={update} isVoiced={isVoiced} />
      )}
      <ChoiceField
        label="Aspect ratio"
        options={RATIOS}
        value={data.aspectRatio ?? '9:16'}
        onChange={(aspectRatio) => update({ aspectRatio })}
      />
      <MotionBeatsField
        key={id}
        beats={data.motionBeats}
        onChange={(motionBeats) => update({ motionBeats })}
      />
    </>
  );
}

const isOffered = (model: VideoModelChoice, isVoiced: boolean): boolean =>
  model.mode === 'image-to-video' || (!isVoiced && model.mode === 'reference-to-video');

type ModelFieldsProps = Pick<NodeSettingsProps<'video'>, 'data' | 'update'> & {
  isVoiced: boolean;
};

function ModelFields({ data, update, isVoiced }: ModelFieldsProps) {
  const { data: models = [], error } = useMediaModels();
  const offered = models
    .filter((model) => model.kind === 'video')
    .filter((model) => isOffered(model, isVoiced));
  const modelId = data.modelId || DEFAULT_VIDEO_MODEL;
  const model = offered.find((one) => one.id === modelId);
  const audio = data.audio ?? data.preset !== 'reaction';
  return (
    <>
      <RowField label="Model" hint={model?.description ?? error?.message}>
        {(described) => (
          <ModelSelect
            {...described}
            size="default"
            className="w-full"
            models={offered}
            value={modelId}
            onChange={({ id }) => update({ modelId: id })}
            price={(one) =>
              videoPriceLabel(one, { resolution: data.resolution, audio: audio && !isVoiced })
            }
          />
        )}
      </RowField>
      {model && !isVoiced && (
        <>
          <ChoiceField
            label="Length"
            options={model.durations.map((seconds) => ({
              value: String(seconds),
              label: `${seconds} seconds`,
            }))}
            value={String(fitDuration(model, secondsOf(data)))}
            onChange={(seconds) => update({ durationSec: Number(seconds) })}
          />
          <ChoiceField
            label="Resolution"
            options={model.resolutions.map((value) => ({ value, label: value }))}
            value={
              model.resolutions.find((name) => name === data.resolution) ?? model.defaultResolution
            }
            onChange={(resolution) => update({ resolution })}
          />
          {model.nativeAudio && (
            <ToggleRow
              label="With sound"
              checked={audio}
              onChange={(next) => update({ audio: next })}
            />
          )}
        </>
      )}
    </>
  );
}
