import { ELEVENLABS_VOICES } from '#common/media-models/voices.ts';
import type { AccountVoice } from '#common/ugc.ts';
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { useIsLocalUgc } from '../data/mode.tsx';
import { useLocalVoices, useUgcLocalStatus } from '../data/queries.ts';
import { voiceLabel } from '../studio/fields.tsx';

const NO_VOICE = { id: 'none', label: "The video model's own voice" };

const labelOfOwn = ({ name, category }: AccountVoice): string =>
  `${name} (your ${category === 'cloned' ? 'clone' : 'ElevenLabs'})`;

type VoiceSelectProps = {
  /** Null for the video model's own voice. */
  value: string | null;
  onChange: (voiceId: string | null) => void;
  disabled?: boolean;
  id?: string;
  'aria-describedby'?: string;
  className?: string;
};

/** Who speaks for a creator: a stock voice, or one of the owner's own ElevenLabs account. */
export function VoiceSelect({ value, onChange, disabled, ...trigger }: VoiceSelectProps) {
  const isLocal = useIsLocalUgc();
  const { data: status } = useUgcLocalStatus();
  const { data: own = [], error } = useLocalVoices(isLocal && status?.elevenLabsKey === true);
  const choices = [
    NO_VOICE,
    ...own.map((voice) => ({ id: voice.id, label: labelOfOwn(voice) })),
    ...ELEVENLABS_VOICES,
  ];
  return (
    <Select
      value={value ?? NO_VOICE.id}
      disabled={disabled}
      onValueChange={(id) => id && onChange(id === NO_VOICE.id ? null : id)}
    >
      <SelectTrigger {...trigger}>
        <SelectValue>
          {value === null
            ? NO_VOICE.label
            : (own.find(({ id }) => id === value)?.name ?? voiceLabel(value))}
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        {error && (
          <SelectGroup>
            <SelectLabel>Your own voices are missing: {error.message}</SelectLabel>
          </SelectGroup>
        )}
        {choices.map(({ id, label }) => (
          <SelectItem key={id} value={id}>
            {label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
