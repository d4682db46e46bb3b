/**
 * What a generating node asks of fal and ElevenLabs. A plan checks and prices every step before any of
 * them runs, so that bad input costs nothing.
 */

import { parseNumber, trimmedText } from '#common/loose-values.ts';
import {
  estimateSpeechSeconds,
  fitDuration,
  PLACEHOLDER_IMAGE,
  PLACEHOLDER_SPEECH,
} from '#common/media-models/costs.ts';
import { DEFAULT_VOICE, SPEECH_MODEL } from '#common/media-models/voices.ts';
import type { Persona } from '#common/persona.ts';
import type { Shot, StudioGraph, StudioGraphNode, StudioNodeKind } from '#common/studio-graph.ts';
import { MediaJobError } from '#ugc/errors.ts';
import {
  MAX_VIDEO_REFERENCES,
  type PreparedMediaJob,
  prepareAudioJob,
  prepareImageJob,
  prepareVideoJob,
} from '#ugc/media-models/prepare.ts';
import { buildCreatorLock } from '#ugc/persona.ts';
import {
  avatarMotionPrompt,
  isEmptyShot,
  mergeShots,
  negativesFor,
  phoneInHandPrompt,
  reactionVideoPrompt,
  sanitizeShot,
  stillPrompt,
  talkingVideoPrompt,
} from '#ugc/prompt-specs.ts';
import { inputsOf, nodeLabel, personaInput, shotInput } from '../studio-graph.ts';
import type { NodeJobContext } from './job-context.ts';
import {
  aspectRatioOf,
  clipLength,
  hasInput,
  imageModelOf,
  isReaction,
  LIP_SYNC_MODEL,
  lipSyncBase,
  musicModelOf,
  SCRIPT_LIMITS,
  scriptOf,
  textsOf,
  videoModelOf,
  voiceModeOf,
  voicePipelineOf,
} from './node-settings.ts';

type StepKey = 'main' | 'tts' | 'video' | 'lipsync';

/** The address of the first file that each earlier step made. */
export type StepOutputs = Partial<Record<StepKey, string>>;

export type PlanStep = {
  key: StepKey;
  /** An output that isn't there yet has a placeholder, so that the step can be checked and priced. */
  build: (outputs: StepOutputs) => PreparedMediaJob;
};

type NodePlan = { steps: PlanStep[]; persona: Persona | null };

type PlannerInput = { graph: StudioGraph; node: StudioGraphNode; ctx: NodeJobContext };

export type Planner = (input: PlannerInput) => Promise<NodePlan>;

const PLACEHOLDERS: Readonly<Record<StepKey, string>> = {
  main: PLACEHOLDER_IMAGE,
  tts: PLACEHOLDER_SPEECH,
  video: 'https://example.com/clip.mp4',
  lipsync: 'https://example.com/clip.mp4',
};

const outputOf = (outputs: StepOutputs, key: StepKey) => outputs[key] ?? PLACEHOLDERS[key];

/** What would be refused at a later step is refused now. */
function plan(persona: Persona | null, steps: PlanStep[]): NodePlan {
  for (const { build } of steps) build({});
  return { steps, persona };
}

const single = (persona: Persona | null, job: PreparedMediaJob): NodePlan => ({
  steps: [{ key: 'main', build: () => job }],
  persona,
});

/** A refusal that names the node. */
const invalid = ({ graph, node }: PlannerInput, what: string, code = 'STUDIO_INVALID') =>
  new MediaJobError(`${nodeLabel(graph, node)}: ${what}`, code);

async function loadPersona(input: PlannerInput, needsLook = true): Promise<Persona | null> {
  const { graph, node, ctx } = input;
  const id = personaInput(graph, node.id);
  if (!id) {
    if (!hasInput(graph, node, 'persona')) return null;
    throw invalid(input, 'pick a persona in the connected Creator node');
  }
  const persona = await ctx.persona(id);
  if (!persona) throw invalid(input, 'the connected persona no longer exists');
  if (needsLook && persona.referenceAssetIds.length === 0) {
    throw needsPicture(persona, "pick the persona's look before generating with it");
  }
  return persona;
}

const needsPicture = ({ name }: Persona, what: string) =>
  new MediaJobError(`${name}: ${what}`, 'PERSONA_NEEDS_LOOK', 409);

async function personaRefsOrThrow(persona: Persona, ctx: NodeJobContext): Promise<string[]> {
  const urls = await ctx.personaRefs(persona);
  if (urls.length > 0) return urls;
  throw needsPicture(persona, 'the look images are missing — pick the look again');
}

async function upstreamImages({ graph, node, ctx }: PlannerInput, port: string): Promise<string[]> {
  const urls: string[] = [];
  for (const source of inputsOf(graph, node.id, port)) {
    const url = await ctx.imageOutputUrl(source, node);
    if (!url && !ctx.quote) {
      const label = nodeLabel(graph, source);
      throw new MediaJobError(`${label} has no image yet — run it first`, 'STUDIO_INVALID');
    }
    urls.push(url ?? PLACEHOLDER_IMAGE);
  }
  return urls;
}

/** A persona's own voice wins over the node's. */
const voiceFor = ({ data }: StudioGraphNode, persona: Persona | null): string =>
  persona?.voiceId || trimmedText(data.voiceId) || DEFAULT_VOICE;

const speech = ({ data }: StudioGraphNode, text: string, voice: string) =>
  prepareAudioJob({
    modelId: SPEECH_MODEL,
    text,
    voice,
    speed: parseNumber(data.speed) ?? undefined,
  });

const planImageNode: Planner = async (input) => {
  const { graph, node, ctx } = input;
  const { data } = node;
  const model = imageModelOf(data.modelId);
  const most = (model.edit ?? model).maxReferenceImages;
  const persona = await loadPersona(input);
  const direction = textsOf(graph, node, 'prompt', data.prompt, '\n');
  const shot = shotInput(graph, node.id, 'prompt');
  const images = await upstreamImages(input, 'images');
  const photo = (prompt: string, imageUrls: string[]) =>
    single(
      persona,
      prepareImageJob({
        modelId: model.id,
        prompt,
        imageUrls,
        count: parseNumber(data.count) ?? 1,
        aspectRatio: aspectRatioOf(data),
      }),
    );

  if (data.preset === 'phone-in-hand') {
    if (!persona) throw invalid(input, 'connect a Creator to hold the phone');
    const [screen] = images;
    if (!screen) throw invalid(input, 'connect the app screen (an App or Upload photo)');
    const look = await personaRefsOrThrow(persona, ctx);
    return photo(phoneInHandPrompt({ persona, shot, direction }), [
      ...look.slice(0, Math.max(1, most - 1)),
      screen,
    ]);
  }
  const look = persona ? await personaRefsOrThrow(persona, ctx) : [];
  const references = [...look, ...images].slice(0, Math.max(1, most));
  if (!persona && isEmptyShot(shot)) {
    if (!direction) throw invalid(input, 'write a prompt or connect a Scene or Prompt node');
    return photo(direction, references);
  }
  return photo(stillPrompt({ persona, shot, direction }), references);
};

type ClipInput = PlannerInput & {
  persona: Persona | null;
  script: string;
  direction: string;
  shot: Shot;
  /** The wired photo, if there is one. */
  frame: string | undefined;
  negativePrompt: string;
};

const planVideoNode: Planner = async (input) => {
  const { graph, node } = input;
  const { data } = node;
  const persona = await loadPersona(input);
  const script = scriptOf(graph, node);
  const mode = voiceModeOf(node, script);
  const { chars, seconds } = SCRIPT_LIMITS[mode];
  if (script.length > chars) {
    const limit = `(max ${chars} chars, ~${seconds}s)`;
    throw invalid(input, `the script is too long for one clip ${limit}`, 'SCRIPT_TOO_LONG');
  }
  const direction = textsOf(graph, node, 'prompt', data.prompt);
  if (!direction && !script && !isReaction(data)) {
    throw invalid(input, 'connect a Script or Scene node, or write a prompt');
  }
  const [frame] = await upstreamImages(input, 'image');
  const own = sanitizeShot({ motionBeats: data.motionBeats });
  const lock = persona && buildCreatorLock(persona);
  const clip: ClipInput = {
    ...input,
    persona,
    script,
    direction,
    shot: mergeShots([shotInput(graph, node.id, 'prompt'), own]),
    frame,
    negativePrompt: negativesFor(lock, { video: true }).join(', '),
  };
  return mode === 'elevenlabs' ? planVoicedClip(clip) : planModelClip(clip);
};

const firstFrame = (clip: ClipInput): string => {
  if (clip.frame) return clip.frame;
  throw invalid(clip, 'connect a first frame from a Photo node');
};

/** ElevenLabs speaks the line, and a model moves the first frame to it. */
function planVoicedClip(clip: ClipInput): NodePlan {
  const { node, persona, script } = clip;
  const imageUrl = firstFrame(clip);
  const voice = voiceFor(node, persona);
  const durationSec = estimateSpeechSeconds(script);
  const aspectRatio = aspectRatioOf(node.data);
  const pipeline = voicePipelineOf(node.data);
  const line: PlanStep = { key: 'tts', build: () => speech(node, script, voice) };
  if (pipeline === 'veo-lipsync') {
    return plan(persona, [
      line,
      { key: 'video', build: () => silentClip(clip, imageUrl, durationSec) },
      {
        key: 'lipsync',
        build: (outputs) =>
          prepareVideoJob({
            modelId: LIP_SYNC_MODEL,
            prompt: '',
            videoUrl: outputOf(outputs, 'video'),
            audioUrl: outputOf(outputs, 'tts'),
            durationSec,
            aspectRatio,
          }),
      },
    ]);
  }
  const video: PlanStep = {
    key: 'video',
    build: (outputs) =>
      prepareVideoJob({
        modelId: pipeline,
        prompt: avatarMotionPrompt(clip),
        imageUrl,
        audioUrl: outputOf(outputs, 'tts'),
        durationSec,
        aspectRatio,
      }),
  };
  return plan(persona, [line, video]);
}

/** What lip-sync needs: the persona speaking, without sound. */
function silentClip(clip: ClipInput, imageUrl: string, seconds: number): PreparedMediaJob {
  const { data } = clip.node;
  const model = lipSyncBase(data.modelId);
  const longest = Math.max(...model.durations);
  if (seconds > longest) {
    const fits = `${model.label} + lip-sync fits ~${longest}s of speech`;
    throw invalid(clip, `${fits} — shorten the script or pick an avatar model`, 'SCRIPT_TOO_LONG');
  }
  return prepareVideoJob({
    modelId: model.id,
    prompt: talkingVideoPrompt(clip),
    imageUrl,
    durationSec: fitDuration(model, seconds),
    aspectRatio: aspectRatioOf(data),
    audio: false,
    negativePrompt: clip.negativePrompt,
  });
}

/** The video model speaks the script itself, or nobody speaks. */
async function planModelClip(clip: ClipInput): Promise<NodePlan> {
  const { node, persona, script, frame, ctx } = clip;
  const { data } = node;
  const model = videoModelOf(data.modelId);
  if (script && !model.nativeAudio) {
    const silent = `${model.label} makes silent video`;
    throw invalid(clip, `${silent} — let ElevenLabs voice the script, or pick a model with audio`);
  }
  const job = {
    modelId: model.id,
    prompt: isReaction(data) ? reactionVideoPrompt(clip) : talkingVideoPrompt(clip),
    ...clipLength(model, data),
    aspectRatio: aspectRatioOf(data),
    resolution: model.resolutions.find((resolution) => resolution === data.resolution),
    negativePrompt: clip.negativePrompt,
  };
  if (model.mode !== 'reference-to-video') {
    return single(persona, prepareVideoJob({ ...job, imageUrl: firstFrame(clip) }));
  }
  const references = persona ? await ctx.personaRefs(persona) : frame ? [frame] : [];
  if (references.length === 0) {
    throw invalid(clip, 'connect a Creator or a Photo to use as reference');
  }
  const referenceImageUrls = references.slice(0, MAX_VIDEO_REFERENCES);
  return single(persona, prepareVideoJob({ ...job, referenceImageUrls }));
}

const planVoiceoverNode: Planner = async (input) => {
  const { graph, node } = input;
  const persona = await loadPersona(input, false);
  const script = textsOf(graph, node, 'script', node.data.text);
  if (!script) throw invalid(input, 'connect a Script node or write the line');
  return single(persona, speech(node, script, voiceFor(node, persona)));
};

const planMusicNode: Planner = async (input) => {
  const { graph, node } = input;
  const { modelId, prompt: own, seconds } = node.data;
  const prompt = textsOf(graph, node, 'prompt', own);
  if (!prompt) throw invalid(input, 'describe the music (genre, mood, tempo)');
  const job = prepareAudioJob({
    modelId: musicModelOf(modelId),
    prompt,
    seconds: parseNumber(seconds) ?? 30,
  });
  return single(null, job);
};

/** Final edits and hand-overs have none: the run does them itself. */
export const PLANNERS: Partial<Record<StudioNodeKind, Planner>> = {
  image: planImageNode,
  video: planVideoNode,
  voiceover: planVoiceoverNode,
  music: planMusicNode,
};
