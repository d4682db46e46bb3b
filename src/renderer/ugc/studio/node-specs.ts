/** What each kind of node tells the editor: its texts, its ports, and what it begins with. */

import {
  DEFAULT_IMAGE_MODEL,
  DEFAULT_VIDEO_MODEL,
  isReferenceVideoModel,
  modelLabelFor,
} from '#common/media-models/catalogue.ts';
import { DEFAULT_VOICE_PIPELINE, VOICE_PIPELINES } from '#common/media-models/voices.ts';
import {
  DEFAULT_CLIP_SECONDS,
  DEFAULT_END_CARD_SECONDS,
  PORT_TABLE,
  type StudioNodeKind,
} from '#common/studio-graph.ts';
import type { NodeData } from './node-data.ts';

export type ChipTone = 'muted' | 'success' | 'info' | 'highlight' | 'warning';

export type InputTexts<Data = NodeData> = {
  label: string;
  labelFor?: (data: Data) => string;
  hint: string;
  /** Whether something has to be connected. */
  required?: (data: Data) => boolean;
  /** Said while it has to and isn't. */
  missing?: string;
  /** The input isn't there. */
  hidden?: (data: Data) => boolean;
};

type Look = { title: string; purpose: string; chip?: ChipTone };

type NodeSpec<Kind extends StudioNodeKind = StudioNodeKind, Data = NodeData<Kind>> = {
  kind: Kind;
  title: string;
  purpose: string;
  chip: ChipTone;
  /** Of the card, in rem. */
  width: number;
  inputs: Readonly<Record<string, InputTexts<Data>>>;
  outputs: Readonly<Record<string, { label: string; hint: string }>>;
  defaults: (variant?: string) => Data;
  /** Of a variant of the kind. */
  look?: (data: Data) => Look | null;
  modelLabel?: (data: Data) => string | null;
  /** What it lacks beside what its inputs require. */
  missing?: (data: Data, wired: (port: string) => boolean) => string[];
  help: (data: Data) => string;
};

/** Older nodes name the variant of the default model that edits. */
export const imageModelOf = ({ modelId }: NodeData<'image'>): string =>
  !modelId || modelId === 'nano-banana-edit' ? DEFAULT_IMAGE_MODEL : modelId;

export const MUSIC_MODELS = [
  { id: 'lyria2', label: 'Lyria 2', hint: 'A finished track of half a minute.' },
  { id: 'stable-audio-25', label: 'Stable Audio 2.5', hint: 'You choose how long it plays.' },
] as const;

const isBlank = (text: string | undefined): boolean => !text?.trim();

const isPhoneInHand = ({ preset }: NodeData<'image'>) => preset === 'phone-in-hand';
const isReaction = ({ preset }: NodeData<'video'>) => preset === 'reaction';

const CARD = 18;

/** Leaves the names of both ends of a connection their room, in the columns of the ready-made flows. */
const SOURCE_CARD = 16.5;

const defineNode = <Kind extends StudioNodeKind>(spec: NodeSpec<Kind>): NodeSpec<Kind> => spec;

const personaSpec = defineNode({
  kind: 'persona',
  title: PORT_TABLE.persona.title,
  purpose: 'The person in your photos and clips',
  chip: 'highlight',
  width: SOURCE_CARD,
  inputs: {},
  outputs: {
    persona: {
      label: 'Creator',
      hint: 'Plug into photos, clips and voiceovers: same face, same voice.',
    },
  },
  defaults: () => ({ personaId: null }),
  missing: ({ personaId }) => (personaId ? [] : ['Pick a creator.']),
  help: () =>
    'One creator for the whole file keeps the face, the hair and the voice the same in every shot.',
});

const textSpec = defineNode({
  kind: 'text',
  title: PORT_TABLE.text.title,
  purpose: 'Words for other nodes',
  chip: 'muted',
  width: SOURCE_CARD,
  inputs: {},
  outputs: {
    text: { label: 'Text', hint: 'Plug into a Script, Scene or Mood input.' },
  },
  defaults: (role) => ({
    role: role === 'scene' || role === 'prompt' ? role : 'script',
    text: '',
  }),
  look: ({ role }) => {
    if (role === 'scene') return { title: 'Scene', purpose: 'Where they are and what they do' };
    if (role === 'prompt') return { title: 'Prompt', purpose: 'Free direction, such as a mood' };
    return { title: 'Script', purpose: 'What the creator says out loud' };
  },
  missing: ({ text, shot }) => (isBlank(text) && !shot ? ['Write something.'] : []),
  help: ({ role }) => {
    if (role === 'scene') {
      return 'One place, one light, one action. The same scene can feed a photo and the clip that starts from it.';
    }
    if (role === 'prompt') return 'Used word for word by the node that it is connected to.';
    return 'Write as people talk. One short sentence fits into one clip.';
  },
});

const captionsSpec = defineNode({
  kind: 'captions',
  title: PORT_TABLE.captions.title,
  purpose: 'The words on the finished video',
  chip: 'warning',
  width: SOURCE_CARD,
  inputs: {},
  outputs: { captions: { label: 'Captions', hint: 'Plug into a Final edit.' } },
  defaults: () => ({ hook: '', lines: [], cta: 'Free on the App Store' }),
  help: () =>
    'The hook stands on top of the first seconds, each line under its shot, and the call to action on the end card.',
});

const uploadSpec = defineNode({
  kind: 'upload',
  title: PORT_TABLE.upload.title,
  purpose: 'A photo, clip or track of your own',
  chip: 'muted',
  width: SOURCE_CARD,
  inputs: {},
  outputs: {
    image: { label: 'Photo', hint: 'Plug into a Photo, a Talking clip or a Final edit.' },
    video: { label: 'Clip', hint: 'Plug into a Final edit as a shot.' },
    audio: { label: 'Sound', hint: 'Plug into a Final edit as its voiceover or music.' },
  },
  defaults: () => ({}),
  missing: ({ assetId }) => (assetId ? [] : ['Choose a file.']),
  help: () =>
    'What it can feed depends on the file: photos, clips and sounds fit different inputs.',
});

const appSpec = defineNode({
  kind: 'app',
  title: PORT_TABLE.app.title,
  purpose: 'Your app’s App Store pictures',
  chip: 'info',
  width: SOURCE_CARD,
  inputs: {},
  outputs: {
    image: {
      label: 'App screen',
      hint: 'Plug into a Phone-in-hand photo, or into a Final edit as a shot or its end card.',
    },
  },
  defaults: () => ({ appId: null, screenshotUrls: [], selectedIndex: 0 }),
  missing: ({ appId }) => (appId ? [] : ['Pick an app.']),
  help: () =>
    'Click the screenshot to pass on. Connected to a Final edit’s App input, the icon and the name close the video.',
});

const imageSpec = defineNode({
  kind: 'image',
  title: PORT_TABLE.image.title,
  purpose: 'Photo or first frame',
  chip: 'success',
  width: CARD,
  inputs: {
    persona: {
      label: 'Creator',
      hint: "Keeps the creator's face, hair and outfit. Required for Phone-in-hand.",
      required: isPhoneInHand,
      missing: 'Connect a Creator to hold the phone.',
    },
    prompt: {
      label: 'Scene',
      hint: 'Optional. The shot — where they are, the light, what they do.',
    },
    images: {
      label: 'Reference photos',
      labelFor: (data) => (isPhoneInHand(data) ? 'App screen' : 'Reference photos'),
      hint: 'Photos to edit or blend in. For Phone-in-hand: the app screen (App or Upload photo).',
      required: isPhoneInHand,
      missing: 'Connect the app screen from an App or Upload node.',
    },
  },
  outputs: {
    image: {
      label: 'Photo',
      hint: 'Plug into a Talking clip as its first frame, another Photo, or a Final edit as a shot.',
    },
  },
  defaults: (variant) => ({
    ...(variant === 'phone-in-hand' && { preset: variant }),
    modelId: DEFAULT_IMAGE_MODEL,
    prompt: '',
    count: 1,
    aspectRatio: '9:16',
  }),
  look: (data) =>
    isPhoneInHand(data)
      ? { title: 'Phone-in-hand', purpose: 'The creator shows the app on their phone' }
      : null,
  modelLabel: (data) => modelLabelFor(imageModelOf(data)),
  missing: (data, wired) =>
    !isPhoneInHand(data) && !wired('persona') && !wired('prompt') && isBlank(data.prompt)
      ? ['Connect a Creator or Scene, or write a prompt.']
      : [],
  help: (data) =>
    isPhoneInHand(data)
      ? 'Needs a Creator and the app screen (App screenshot or your own photo). Makes a photo of the creator holding their phone with that screen; use it as a first frame to animate it.'
      : "With a Creator connected the photo keeps their locked identity; the Scene sets wardrobe, room, light and action. With reference photos it edits them; otherwise it's made from text.",
});

const videoSpec = defineNode({
  kind: 'video',
  title: PORT_TABLE.video.title,
  purpose: 'The creator says the script on camera',
  chip: 'info',
  width: CARD,
  inputs: {
    persona: { label: 'Creator', hint: "Optional. Adds the creator's voice and personality." },
    script: { label: 'Script', hint: 'What they say out loud — one line.', hidden: isReaction },
    prompt: {
      label: 'Scene',
      labelFor: (data) => (isReaction(data) ? 'Reaction' : 'Scene'),
      hint: 'The shot: where they are and the one thing they do. For a Reaction: how they react.',
    },
    image: {
      label: 'First frame',
      hint: "The photo the clip starts from. Not needed for a reference model (it uses the creator's look).",
      required: ({ modelId }) => !isReferenceVideoModel(modelId ?? DEFAULT_VIDEO_MODEL),
      missing: 'Connect a first frame from a Photo node.',
    },
  },
  outputs: {
    video: { label: 'Clip', hint: 'Plug into a Final edit as a shot, or into Send to review.' },
  },
  defaults: (variant) => ({
    ...(variant === 'reaction' && { preset: variant }),
    modelId: DEFAULT_VIDEO_MODEL,
    prompt: '',
    durationSec: DEFAULT_CLIP_SECONDS[variant === 'reaction' ? variant : 'talking'],
    aspectRatio: '9:16',
    audio: variant !== 'reaction',
  }),
  look: (data) =>
    isReaction(data)
      ? { title: 'Reaction', purpose: 'The creator reacts, no words', chip: 'highlight' }
      : null,
  modelLabel: (data) => {
    if (isReaction(data) || data.voice === 'veo') {
      return modelLabelFor(data.modelId ?? DEFAULT_VIDEO_MODEL);
    }
    const pipeline = data.voicePipeline ?? DEFAULT_VOICE_PIPELINE;
    return VOICE_PIPELINES.find(({ id }) => id === pipeline)?.label ?? null;
  },
  missing: (data, wired) => {
    if (wired('prompt') || !isBlank(data.prompt)) return [];
    if (isReaction(data)) return ['Describe the reaction, e.g. shocked, hand over mouth.'];
    return wired('script') ? [] : ['Connect a Script (what they say) or a Scene.'];
  },
  help: (data) =>
    isReaction(data)
      ? 'A short, silent clip of the creator reacting — the hook at the start or the payoff at the end. One reaction per clip. Needs a first frame.'
      : "Script = what they say (ElevenLabs voices it in the creator's voice unless you pick the model's own voice). Scene + motion beats = what happens on camera. Keep clips short: 4–6 seconds, one action.",
});

const voiceoverSpec = defineNode({
  kind: 'voiceover',
  title: PORT_TABLE.voiceover.title,
  purpose: 'A voice over the pictures',
  chip: 'warning',
  width: CARD,
  inputs: {
    persona: { label: 'Creator', hint: 'Optional. Speaks in the creator’s voice.' },
    script: { label: 'Script', hint: 'What the voice reads.' },
  },
  outputs: { audio: { label: 'Voice', hint: 'Plug into a Final edit’s Voiceover.' } },
  defaults: () => ({ text: '' }),
  modelLabel: () => 'ElevenLabs',
  missing: ({ text }, wired) =>
    wired('script') || !isBlank(text) ? [] : ['Connect a Script, or write the line to read.'],
  help: () =>
    'The words are captioned one by one where the video plays them. About fifteen characters take a second.',
});

const musicSpec = defineNode({
  kind: 'music',
  title: PORT_TABLE.music.title,
  purpose: 'An instrumental track',
  chip: 'warning',
  width: CARD,
  inputs: { prompt: { label: 'Mood', hint: 'Genre, mood, tempo, instruments.' } },
  outputs: { audio: { label: 'Music', hint: 'Plug into a Final edit’s Music.' } },
  defaults: () => ({ modelId: MUSIC_MODELS[0].id, prompt: '', seconds: 30 }),
  modelLabel: ({ modelId }) => MUSIC_MODELS.find(({ id }) => id === modelId)?.label ?? null,
  missing: ({ prompt }, wired) =>
    wired('prompt') || !isBlank(prompt) ? [] : ['Describe the music, or connect a Prompt.'],
  help: () =>
    'It plays only where the Final edit has “Add music” switched on. Many creators add a trending sound when they post instead.',
});

const sequenceSpec = defineNode({
  kind: 'sequence',
  title: PORT_TABLE.sequence.title,
  purpose: 'Cuts the shots into one vertical video',
  chip: 'highlight',
  width: CARD,
  inputs: {
    shots: {
      label: 'Shots',
      hint: 'Clips, photos and app screens, in the order in which they play.',
      required: () => true,
      missing: 'Connect at least one shot.',
    },
    voiceover: { label: 'Voiceover', hint: 'Optional. A voice over all shots.' },
    music: { label: 'Music', hint: 'Optional. Plays when “Add music” is on.' },
    captions: { label: 'Captions', hint: 'Optional. Hook, a line for each shot, call to action.' },
    app: { label: 'App', hint: 'Optional. Its icon and name stand on the end card.' },
  },
  outputs: { video: { label: 'Video', hint: 'Plug into Send to review.' } },
  defaults: () => ({
    transition: 'cut',
    phoneLook: true,
    duckUnderSpeech: true,
    addMusic: false,
    endCardSeconds: DEFAULT_END_CARD_SECONDS,
  }),
  help: () =>
    'Cut on your own machine, at no cost. Change the order, the captions and the trims as often as you like and run it again.',
});

const outputSpec = defineNode({
  kind: 'output',
  title: PORT_TABLE.output.title,
  purpose: 'Puts the result into the review queue',
  chip: 'success',
  width: CARD,
  inputs: {
    media: {
      label: 'Result',
      hint: 'The finished clip, edit or photo.',
      required: () => true,
      missing: 'Connect the result to review.',
    },
  },
  outputs: {},
  defaults: () => ({ caption: '' }),
  help: () => 'Clips and edits of a creator wait in the Creators section until you approve them.',
});

export const NODE_SPECS: { readonly [Kind in StudioNodeKind]: NodeSpec<Kind> } = {
  persona: personaSpec,
  text: textSpec,
  captions: captionsSpec,
  upload: uploadSpec,
  app: appSpec,
  image: imageSpec,
  video: videoSpec,
  voiceover: voiceoverSpec,
  music: musicSpec,
  sequence: sequenceSpec,
  output: outputSpec,
};

/** For who holds a node of any kind: its data are those of its kind. */
export const specOf = (kind: StudioNodeKind): NodeSpec<StudioNodeKind, NodeData> =>
  NODE_SPECS[kind] as unknown as NodeSpec<StudioNodeKind, NodeData>;

const lookOf = (kind: StudioNodeKind, data: NodeData): Look => {
  const spec = specOf(kind);
  return { ...spec, ...spec.look?.(data) };
};

export const defaultTitle = (kind: StudioNodeKind, data: NodeData): string =>
  lookOf(kind, data).title;

/** The user's own name for the node, else what it is. */
export const nodeTitle = (kind: StudioNodeKind, data: NodeData): string =>
  data.label?.trim() || defaultTitle(kind, data);

export const nodePurpose = (kind: StudioNodeKind, data: NodeData): string =>
  lookOf(kind, data).purpose;

export const nodeChip = (kind: StudioNodeKind, data: NodeData): ChipTone =>
  lookOf(kind, data).chip ?? specOf(kind).chip;

export const modelLabel = (kind: StudioNodeKind, data: NodeData): string | null =>
  specOf(kind).modelLabel?.(data) ?? null;
