import type { MusicModel, SpeechModel } from './media-model.ts';

export const AUDIO_MODELS: readonly (SpeechModel | MusicModel)[] = [
  {
    id: 'elevenlabs-tts',
    kind: 'audio',
    label: 'ElevenLabs',
    description: 'Natural voices that read your script.',
    mode: 'tts',
    endpoint: 'fal-ai/elevenlabs/tts/multilingual-v2',
    pricePerKChars: 0.1,
    maxChars: 5000,
    // Captions follow the spoken words by their times.
    mapInput: ({ text, voice, speed }) => ({
      text,
      ...(voice && { voice }),
      ...(speed !== undefined && { speed }),
      timestamps: true,
    }),
  },
  {
    id: 'lyria2',
    kind: 'audio',
    label: 'Lyria 2',
    description: 'Half a minute of instrumental music.',
    mode: 'music',
    endpoint: 'fal-ai/lyria2',
    pricePerTrack: 0.1,
    fixedSeconds: 30,
    mapInput: ({ prompt }) => ({ prompt }),
  },
  {
    id: 'stable-audio-25',
    kind: 'audio',
    label: 'Stable Audio 2.5',
    description: 'Music as long as you want it.',
    mode: 'music',
    endpoint: 'fal-ai/stable-audio-25/text-to-audio',
    pricePerTrack: 0.2,
    maxSeconds: 190,
    mapInput: ({ prompt, seconds }) => ({ prompt, seconds_total: seconds }),
  },
];
