/** What one hears: a voice over the pictures, and music under them. */

import { Mic, Music } from 'lucide-react';
import { DEFAULT_VOICE } from '#common/media-models/voices.ts';
import { cx } from '#renderer/ui/cx.ts';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { inputNodes, isWired } from '../editor-store/ports.ts';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import { CardText, ChoiceField, SliderField, VoicePicker, voiceLabel } from '../fields.tsx';
import { type NodeCardProps, StudioNodeShell, useNodeResult } from '../node-shell/shell.tsx';
import { isBusy } from '../node-shell/status.tsx';
import { MUSIC_MODELS } from '../node-specs.ts';
import type { NodeSettingsProps } from '../node-view.ts';

type AudioPreviewProps = { id: string; icon: Icon; empty: string };

function AudioPreview({ id, icon: Mark, empty }: AudioPreviewProps) {
  const result = useNodeResult(id);
  const sound = result?.outputs.find(({ mimeType }) => mimeType.startsWith('audio/'));
  if (sound) {
    return (
      // biome-ignore lint/a11y/useMediaCaption: its words stand in the script beside it
      <audio
        key={sound.url}
        src={sound.url}
        controls
        preload="metadata"
        className="nodrag h-9 w-full"
      />
    );
  }
  return (
    <p
      title={empty}
      className={cx(
        'flex h-9 items-center gap-2 rounded-control border border-dashed border-strong px-2.5 text-label text-muted',
        isBusy(result) && 'animate-pulse',
      )}
    >
      <Mark aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate">{empty}</span>
    </p>
  );
}

/** Null where no creator is connected, or where the creator has no voice. */
const useCreatorVoice = (nodeId: string): string | null =>
  useStudioStore((graph) => {
    const [creator] = inputNodes(graph, nodeId, 'persona');
    return graph.personas[String(creator?.data.personaId)]?.voiceId ?? null;
  });

export function VoiceoverNode({ id, data, selected }: NodeCardProps<'voiceover'>) {
  const hasScript = useStudioStore(({ edges }) => isWired(edges, id, 'script'));
  const voice = voiceLabel(useCreatorVoice(id) ?? data.voiceId ?? DEFAULT_VOICE);
  return (
    <StudioNodeShell
      kind="voiceover"
      {...{ id, data, selected }}
      foot={
        <p title={voice} className="truncate py-1">
          Voice: {voice}
        </p>
      }
    >
      <div className="grid grid-cols-1 gap-2 p-3 pb-1">
        {!hasScript && (
          <CardText
            aria-label="Line"
            className="h-16"
            placeholder="The line to read, or connect a Script…"
            value={data.text ?? ''}
            onChange={(event) => editNode(id, { text: event.target.value })}
          />
        )}
        <AudioPreview id={id} icon={Mic} empty="Voice appears here after it runs" />
      </div>
    </StudioNodeShell>
  );
}

export const SpeedField = ({
  value = 1,
  onChange,
}: {
  value: number | undefined;
  onChange: (speed: number) => void;
}) => (
  <SliderField
    label="Speed"
    {...{ min: 0.7, max: 1.2, step: 0.05, value, onChange }}
    format={(speed) => `${formatNumber(speed, 2)}×`}
  />
);

export const VoiceoverSettings = ({ data, update }: NodeSettingsProps<'voiceover'>) => (
  <>
    <TextAreaField
      label="Line"
      hint="Used when no Script is connected."
      className="min-h-24"
      value={data.text}
      onChange={(next) => update({ text: next })}
    />
    <VoicePicker
      hint="Used when the connected creator has no voice set."
      value={data.voiceId}
      onChange={(voiceId) => update({ voiceId })}
    />
    <SpeedField value={data.speed} onChange={(speed) => update({ speed })} />
  </>
);

export function MusicNode({ id, data, selected }: NodeCardProps<'music'>) {
  const hasMood = useStudioStore(({ edges }) => isWired(edges, id, 'prompt'));
  return (
    <StudioNodeShell kind="music" {...{ id, data, selected }}>
      <div className="grid grid-cols-1 gap-2 p-3 pb-1">
        {!hasMood && (
          <CardText
            aria-label="Mood"
            className="h-16"
            placeholder="Lo-fi chill beat, 90 bpm, warm and upbeat…"
            value={data.prompt ?? ''}
            onChange={(event) => editNode(id, { prompt: event.target.value })}
          />
        )}
        <AudioPreview id={id} icon={Music} empty="Optional — you can also add a sound in TikTok" />
      </div>
    </StudioNodeShell>
  );
}

const MUSIC_OPTIONS = MUSIC_MODELS.map(({ id, label }) => ({ value: id as string, label }));

export function MusicSettings({ data, update }: NodeSettingsProps<'music'>) {
  const { modelId = '', prompt = '', seconds = 30 } = data;
  return (
    <>
      <ChoiceField
        label="Model"
        hint={MUSIC_MODELS.find(({ id }) => id === modelId)?.hint}
        options={MUSIC_OPTIONS}
        value={modelId}
        onChange={(next) => update({ modelId: next })}
      />
      <TextAreaField
        label="Mood"
        hint="Genre, mood, tempo, instruments. Instrumental only."
        className="min-h-24"
        value={prompt}
        onChange={(text) => update({ prompt: text })}
      />
      {modelId === 'stable-audio-25' && (
        <SliderField
          label="Length"
          value={seconds}
          onChange={(next) => update({ seconds: next })}
          {...{ min: 5, max: 60, step: 5 }}
          format={(value) => `${value}s`}
        />
      )}
    </>
  );
}
