/** The stock voices of ElevenLabs that every picker offers; the id is the voice's name there. */

export const ELEVENLABS_VOICES = [
  { id: 'Rachel', label: 'Rachel — calm, young female (US)' },
  { id: 'Aria', label: 'Aria — expressive female (US)' },
  { id: 'Sarah', label: 'Sarah — soft, young female (US)' },
  { id: 'Laura', label: 'Laura — upbeat, quirky female (US)' },
  { id: 'Charlotte', label: 'Charlotte — warm female (Swedish accent)' },
  { id: 'Alice', label: 'Alice — confident female (British)' },
  { id: 'Matilda', label: 'Matilda — friendly female (US)' },
  { id: 'Jessica', label: 'Jessica — expressive, young female (US)' },
  { id: 'Lily', label: 'Lily — warm female (British)' },
  { id: 'Roger', label: 'Roger — confident male (US)' },
  { id: 'Charlie', label: 'Charlie — casual male (Australian)' },
  { id: 'George', label: 'George — warm male (British)' },
  { id: 'Callum', label: 'Callum — intense male (Transatlantic)' },
  { id: 'Liam', label: 'Liam — articulate, young male (US)' },
  { id: 'Will', label: 'Will — friendly, young male (US)' },
  { id: 'Eric', label: 'Eric — friendly male (US)' },
  { id: 'Chris', label: 'Chris — casual male (US)' },
  { id: 'Brian', label: 'Brian — deep male (US)' },
  { id: 'Daniel', label: 'Daniel — authoritative male (British)' },
  { id: 'River', label: 'River — confident, non-binary (US)' },
] as const satisfies readonly { id: string; label: string }[];

export const DEFAULT_VOICE = 'Rachel';

export const SPEECH_MODEL = 'elevenlabs-tts';

/** How a spoken track becomes a clip of the creator speaking it; the last films first, then moves the lips. */
export const VOICE_PIPELINES = [
  { id: 'kling-avatar-v2', label: 'Kling Avatar' },
  { id: 'kling-avatar-v2-pro', label: 'Kling Avatar Pro' },
  { id: 'omnihuman-v1.5', label: 'OmniHuman' },
  { id: 'veo-lipsync', label: 'Veo + lip sync' },
] as const;

export const DEFAULT_VOICE_PIPELINE = VOICE_PIPELINES[0].id;
