import { ArrowDown, ArrowUp } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { DEFAULT_END_CARD_SECONDS, DEFAULT_MUSIC_VOLUME } from '#common/studio-graph.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Checkbox, Input, Label } from '#renderer/ui/controls.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { useIsLocalUgc } from '../../data/mode.tsx';
import { LocalClipActions } from '../../local-clip-actions.tsx';
import type { StudioNode } from '../editor-store/canvas-graph.ts';
import { inputNodes } from '../editor-store/ports.ts';
import {
  editWarnings,
  estimatedShotSeconds,
  isVideoShot,
  orderedShotNodes,
  showsProduct,
} from '../editor-store/shots.ts';
import { useStudioStore } from '../editor-store/store.ts';
import { ChoiceField, SliderField, ToggleRow } from '../fields.tsx';
import type { NodeData, Trim } from '../node-data.ts';
import { nodeIcon } from '../node-icons.ts';
import { MediaFrame, MediaPlaceholder, MediaVideo } from '../node-shell/media.tsx';
import { type NodeCardProps, StudioNodeShell, useNodeResult } from '../node-shell/shell.tsx';
import { isBusy } from '../node-shell/status.tsx';
import { nodeTitle } from '../node-specs.ts';
import type { NodeSettingsProps } from '../node-view.ts';

const FRAME_HEIGHT = 320;
const LISTED_SHOTS = 6;

const shotTitle = ({ type, data }: StudioNode): string => nodeTitle(type, data);

function useEditInputs(editId: string, data: NodeData<'sequence'>) {
  const shots = useStudioStore(
    useShallow(({ nodes, edges }) => orderedShotNodes(editId, data, nodes, edges)),
  );
  const captions = useStudioStore(
    (graph) => inputNodes(graph, editId, 'captions')[0]?.data as NodeData<'captions'> | undefined,
  );
  return { shots, captions };
}

function summaryOf(shots: readonly StudioNode[], data: NodeData<'sequence'>): string {
  if (shots.length === 0) return 'Connect shots to cut them together';
  const seconds = shots.reduce(
    (sum, shot) => sum + estimatedShotSeconds(shot, data),
    data.endCardSeconds ?? DEFAULT_END_CARD_SECONDS,
  );
  const count = `${shots.length} ${shots.length === 1 ? 'shot' : 'shots'}`;
  return `9:16 · ${count} · ~${Math.round(seconds)}s · captions + end card`;
}

export function SequenceNode({ id, data, selected }: NodeCardProps<'sequence'>) {
  const result = useNodeResult(id);
  const isLocal = useIsLocalUgc();
  const { shots } = useEditInputs(id, data);
  const video = result?.outputs.find(({ mimeType }) => mimeType.startsWith('video/'));
  const more = shots.length - LISTED_SHOTS;
  return (
    <StudioNodeShell kind="sequence" {...{ id, data, selected }}>
      <MediaFrame busy={isBusy(result)} height={FRAME_HEIGHT}>
        {video ? (
          <MediaVideo url={video.url} />
        ) : (
          <MediaPlaceholder icon={nodeIcon('sequence', data)} text={summaryOf(shots, data)} />
        )}
      </MediaFrame>
      {shots.length > 0 && (
        <ol className="grid grid-cols-1 gap-0.5 px-3 pt-2 text-label text-muted">
          {shots.slice(0, LISTED_SHOTS).map((shot, place) => (
            <li key={shot.id} className="truncate">
              {place + 1}. {shotTitle(shot)}
            </li>
          ))}
          {more > 0 && <li>+{more} more</li>}
        </ol>
      )}
      {isLocal && video && result?.status === 'completed' && (
        <LocalClipActions compact assetId={video.assetId} className="px-3 pt-3" />
      )}
    </StudioNodeShell>
  );
}

const TRANSITIONS = [
  { value: 'cut', label: 'Hard cut' },
  { value: 'crossfade', label: 'Quick crossfade' },
] as const;

const VOICEOVER_STARTS = [
  { value: '0', label: 'From the start' },
  ...['1', '2', '3'].map((value) => ({ value, label: `After shot ${value}` })),
];

export function SequenceSettings({ id, data, update }: NodeSettingsProps<'sequence'>) {
  const { shots, captions } = useEditInputs(id, data);
  const warnings = editWarnings(shots, data, shotTitle);
  const move = (from: number, by: number) => {
    const shotOrder = shots.map((shot) => shot.id);
    shotOrder.splice(from + by, 0, ...shotOrder.splice(from, 1));
    update({ shotOrder });
  };
  return (
    <>
      <section className="grid grid-cols-1 gap-2">
        <h3 className="text-label font-medium">Shots, in play order</h3>
        {shots.length === 0 && (
          <p className="text-label text-muted">
            Connect clips, photos or App screenshots to the Shots input.
          </p>
        )}
        <ol className="grid grid-cols-1 divide-y divide-border">
          {shots.map((shot, place) => (
            <ShotRow
              key={shot.id}
              {...{ shot, place, data, update }}
              isLast={place === shots.length - 1}
              line={captions?.lines?.[place]?.trim()}
              onMove={(by) => move(place, by)}
            />
          ))}
        </ol>
        {warnings.length > 0 && (
          <FeedbackBanner tone="warning">
            {warnings.map((warning) => (
              <p key={warning}>{warning}</p>
            ))}
          </FeedbackBanner>
        )}
      </section>
      <ChoiceField
        label="Transition"
        options={TRANSITIONS}
        value={data.transition ?? 'cut'}
        onChange={(transition) => update({ transition })}
      />
      <ChoiceField
        label="Voiceover"
        hint="Start it after an on-camera intro so the creator doesn't talk over themselves."
        options={VOICEOVER_STARTS}
        value={String(data.voiceoverAfterShots ?? 0)}
        onChange={(shots) => update({ voiceoverAfterShots: Number(shots) })}
      />
      <SoundFields data={data} update={update} />
      <ToggleRow
        label="Phone look (grain, recompressed)"
        checked={data.phoneLook !== false}
        onChange={(phoneLook) => update({ phoneLook })}
      />
      <TextField
        label="End card line"
        hint="Under the app icon on the last frame. Empty = the Captions node's CTA; both empty = no end card."
        placeholder={captions?.cta || 'Free on the App Store'}
        value={data.ctaLine}
        onChange={(text) => update({ ctaLine: text })}
      />
      <SliderField
        label="End card"
        value={data.endCardSeconds ?? DEFAULT_END_CARD_SECONDS}
        onChange={(endCardSeconds) => update({ endCardSeconds })}
        {...{ min: 1, max: 4, step: 0.5 }}
        format={(seconds) => `${seconds}s`}
      />
    </>
  );
}

type EditProps = Pick<NodeSettingsProps<'sequence'>, 'data' | 'update'>;

function SoundFields({ data, update }: EditProps) {
  const hasMusic = data.addMusic === true;
  return (
    <>
      <ToggleRow
        label="Add music"
        checked={hasMusic}
        onChange={(addMusic) => update({ addMusic })}
      />
      {hasMusic ? (
        <>
          <SliderField
            label="Music volume"
            value={data.musicVolume ?? DEFAULT_MUSIC_VOLUME}
            onChange={(musicVolume) => update({ musicVolume })}
            {...{ min: 0.05, max: 1, step: 0.05 }}
            format={(volume) => formatPercent(volume, 0)}
          />
          <ToggleRow
            label="Lower music under speech"
            checked={data.duckUnderSpeech !== false}
            onChange={(duckUnderSpeech) => update({ duckUnderSpeech })}
          />
        </>
      ) : (
        <p className="-mt-2 text-label text-muted">
          Off: most creators add a trending sound in TikTok when posting.
        </p>
      )}
    </>
  );
}

type ShotRowProps = EditProps & {
  shot: StudioNode;
  place: number;
  isLast: boolean;
  /** What the Captions node has for it. */
  line: string | undefined;
  onMove: (by: -1 | 1) => void;
};

function ShotRow({ shot, place, isLast, line, onMove, data, update }: ShotRowProps) {
  const { trims = {}, shotCaptions = {}, productShots = [] } = data;
  const title = shotTitle(shot);
  const trim = trims[shot.id] ?? {};
  const setTrim = (changes: Trim) =>
    update({ trims: { ...trims, [shot.id]: { ...trim, ...changes } } });
  return (
    <li className="grid grid-cols-1 gap-2 py-3 first:pt-0">
      <div className="flex items-center gap-1">
        <p title={title} className="min-w-0 flex-1 truncate font-medium">
          {place + 1}. {title}
        </p>
        <IconButton
          icon={ArrowUp}
          label="Move up"
          disabled={place === 0}
          onClick={() => onMove(-1)}
        />
        <IconButton
          icon={ArrowDown}
          label="Move down"
          disabled={isLast}
          onClick={() => onMove(1)}
        />
      </div>
      <Input
        aria-label={`Caption of shot ${place + 1}`}
        placeholder={line || 'Caption for this shot (optional)'}
        value={shotCaptions[shot.id] ?? ''}
        onChange={(event) =>
          update({ shotCaptions: { ...shotCaptions, [shot.id]: event.target.value } })
        }
      />
      {isVideoShot(shot) && (
        <div className="grid grid-cols-2 gap-2">
          <SecondsInput
            label="Trim start (seconds)"
            placeholder="Start 0s"
            value={trim.in}
            onChange={(start) => setTrim({ in: start })}
          />
          <SecondsInput
            label="Trim end (seconds)"
            placeholder="End (full)"
            value={trim.out}
            onChange={(end) => setTrim({ out: end })}
          />
        </div>
      )}
      <Label>
        <Checkbox
          checked={showsProduct(shot, data)}
          disabled={shot.type === 'app'}
          onCheckedChange={(isShown) =>
            update({
              productShots: isShown
                ? [...productShots, shot.id]
                : productShots.filter((id) => id !== shot.id),
            })
          }
        />
        Shows the app
      </Label>
    </li>
  );
}

type SecondsInputProps = {
  label: string;
  placeholder: string;
  value: number | undefined;
  onChange: (seconds: number | undefined) => void;
};

const SecondsInput = ({ label, value, onChange, placeholder }: SecondsInputProps) => (
  <Input
    type="number"
    aria-label={label}
    title={label}
    placeholder={placeholder}
    min={0}
    step={0.1}
    value={value ?? ''}
    onChange={({ target }) => {
      const seconds = target.valueAsNumber;
      onChange(Number.isNaN(seconds) ? undefined : Math.max(0, seconds));
    }}
  />
);
