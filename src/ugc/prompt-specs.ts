/**
 * The prompts for photos and clips of a creator. Each is one compact JSON object with the same members
 * in the same order for every model, shortened by fixed rules until it fits.
 */

import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { Persona } from '#common/persona.ts';
import { cutText } from '#common/short-text.ts';
import type { Shot } from '#common/studio-graph.ts';
import {
  buildCreatorLock,
  type CreatorLock,
  cleanMembers,
  cleanText,
  deliveryNotes,
  sanitizeList,
} from './persona.ts';

const PROMPT_BUDGET = { image: 3800, video: 3800, avatar: 1200 };

const PRIORITY_ORDER = [
  'identity from the creator lock (face, hair, signature details)',
  'same camera habits',
  'product and app screen readable',
  'requested wardrobe only',
  'requested location only',
];

const UGC_LOOK = {
  style: 'authentic user-generated content filmed on a phone',
  framing: 'handheld, slightly imperfect framing, vertical 9:16',
  light: 'natural light, casual real-life setting',
  avoid: 'studio look, cinematic grading, text or logos on screen',
};

const STANDARD_NEGATIVES = [
  'different face',
  'shorter hair',
  'missing jewelry',
  'plastic skin',
  'studio lighting',
  'perfectly tidy room',
  'extra fingers',
  'warped label',
  'text',
  'watermark',
  'UI overlays',
];

const VIDEO_NEGATIVES = [
  'morphing face',
  'melting hands',
  'label changing between frames',
  'camera cuts',
  'slow motion',
];

const CLIP_NOTE = 'Subtle handheld shake, no background music, no subtitles.';

type PromptSpec = {
  task: string;
  creator?: CreatorLock | null;
  shot?: LooseRecord;
  direction?: string;
  dialogue?: string;
  delivery?: LooseRecord;
  notes?: string[];
  negatives: string[];
};

export function sanitizeShot(raw: unknown): Shot {
  const { wardrobe, location, action, productPlacement, motionBeats } = fieldsOf(raw);
  const place = cleanMembers(location, ['room', 'details', 'light']);
  const visible = fieldsOf(productPlacement).visible;
  const product = {
    ...(typeof visible === 'boolean' && { visible }),
    ...cleanMembers(productPlacement, ['placement', 'sizeInFrame']),
  };
  return withContent({
    wardrobe: cleanText(wardrobe),
    location: place,
    action: cleanText(action),
    productPlacement: product,
    motionBeats: sanitizeList(motionBeats, 8, 160),
  });
}

/** Earlier shots win, member by member; the moves of all follow one another. */
export function mergeShots(shots: readonly Shot[]): Shot {
  const first = <Key extends 'wardrobe' | 'action'>(key: Key) =>
    shots.find((shot) => shot[key])?.[key];
  const latestFirst = shots.toReversed();
  return sanitizeShot({
    wardrobe: first('wardrobe'),
    location: Object.assign({}, ...latestFirst.map((shot) => shot.location)),
    action: first('action'),
    productPlacement: Object.assign({}, ...latestFirst.map((shot) => shot.productPlacement)),
    motionBeats: shots.flatMap((shot) => shot.motionBeats ?? []),
  });
}

export const isEmptyShot = (shot: Shot): boolean => Object.keys(shot).length === 0;

export function negativesFor(
  lock: CreatorLock | null,
  { video = false }: { video?: boolean } = {},
): string[] {
  return [
    ...new Set([
      ...STANDARD_NEGATIVES,
      ...(video ? VIDEO_NEGATIVES : []),
      ...(lock?.signature_details ?? []).map((detail) => `missing ${detail}`),
    ]),
  ];
}

export function renderPromptSpec(spec: PromptSpec, budget: number): string {
  const prompt = withContent({
    task: spec.task,
    priority_order: spec.creator ? PRIORITY_ORDER : undefined,
    creator: spec.creator ?? undefined,
    shot: spec.shot,
    direction: spec.direction,
    dialogue: spec.dialogue,
    delivery: spec.delivery,
    notes: spec.notes,
    look: UGC_LOOK,
    negative_prompt: spec.negatives,
  });
  const whole = JSON.stringify(prompt);
  if (whole.length <= budget) return whole;
  const { dialogue } = prompt;
  for (const limit of [400, 240, 160, 100]) {
    const cut = { ...(shortened(prompt, limit) as LooseRecord), ...(dialogue && { dialogue }) };
    const text = JSON.stringify(cut);
    if (text.length <= budget) return text;
  }
  const least = {
    ...prompt,
    look: undefined,
    delivery: undefined,
    creator: prompt.creator && {
      ...prompt.creator,
      imperfections: undefined,
      camera_habits: undefined,
    },
  };
  return cutText(JSON.stringify(shortened(least, 100)), budget);
}

/** Without empty texts, lists and records. */
function withContent<Members extends LooseRecord>(members: Members): Members {
  const hasContent = (value: unknown) =>
    value !== undefined &&
    value !== '' &&
    (typeof value !== 'object' || value === null || Object.keys(value).length > 0);
  return Object.fromEntries(
    Object.entries(members).filter(([, value]) => hasContent(value)),
  ) as Members;
}

/** Every text in it, however deep, cut to `limit` characters. */
function shortened(value: unknown, limit: number): unknown {
  if (typeof value === 'string') {
    return value.length > limit ? `${cutText(value, limit - 1)}…` : value;
  }
  if (Array.isArray(value)) return value.map((item) => shortened(item, limit));
  const record = asRecord(value);
  if (!record) return value;
  return Object.fromEntries(
    Object.entries(record).map(([key, member]) => [key, shortened(member, limit)]),
  );
}

function shotForPrompt(shot: Shot, fallbackWardrobe: unknown): LooseRecord {
  const { visible, placement, sizeInFrame } = shot.productPlacement ?? {};
  return withContent({
    wardrobe: shot.wardrobe ?? cleanText(fallbackWardrobe),
    location: shot.location,
    action: shot.action,
    product_placement: withContent({ visible, placement, size_in_frame: sizeInFrame }),
    motion: shot.motionBeats,
  });
}

type Scene = { persona: Persona | null; shot: Shot; direction: string };

/** What the prompts of photos and clips have in common. */
function sceneOf({ persona, shot }: Pick<Scene, 'persona' | 'shot'>, video: boolean) {
  const creator = persona && buildCreatorLock(persona);
  return {
    creator,
    shot: shotForPrompt(shot, persona?.style.wardrobe),
    negatives: negativesFor(creator, { video }),
  };
}

export function stillPrompt({ persona, shot, direction }: Scene): string {
  const scene = sceneOf({ persona, shot }, false);
  return renderPromptSpec(
    {
      ...scene,
      task: persona
        ? `A photo of ${scene.creator?.creator}: the same person as in the reference images, face, hair and build identical.`
        : 'A candid phone photo.',
      direction: direction || (shot.action ? '' : 'A candid everyday moment at home.'),
    },
    PROMPT_BUDGET.image,
  );
}

export function phoneInHandPrompt({ persona, shot, direction }: Scene): string {
  const scene = sceneOf({ persona, shot }, false);
  return renderPromptSpec(
    {
      ...scene,
      task: `A photo of ${scene.creator?.creator ?? 'the person'} holding their smartphone beside their face at chest height, screen turned to the camera.`,
      direction: direction || 'Casual moment at home, showing the app to a friend.',
      notes: [
        'The first reference images are the creator; the last one is the app screen.',
        'The phone screen shows exactly that app screen, sharp and readable, not redrawn.',
        'Their face stays fully visible; natural hand pose, realistic phone with thin bezels, slight screen glare.',
      ],
    },
    PROMPT_BUDGET.image,
  );
}

export function talkingVideoPrompt({
  persona,
  shot,
  direction,
  script,
}: Scene & { script: string }): string {
  const scene = sceneOf({ persona, shot }, true);
  const dialogue = script.replace(/\s+/g, ' ').trim();
  return renderPromptSpec(
    {
      ...scene,
      task: dialogue
        ? `${scene.creator?.creator ?? 'The person'} talks straight to the phone camera and says the dialogue line.`
        : `${scene.creator?.creator ?? 'The person'} on camera, no dialogue.`,
      direction,
      dialogue,
      delivery: persona ? deliveryNotes(persona) : {},
      notes: [
        'Only describe what moves; the start frame fixes the face, room and light.',
        CLIP_NOTE,
      ],
    },
    PROMPT_BUDGET.video,
  );
}

const characterOf = (persona: Persona | null) =>
  withContent({ personality: cleanText(persona?.personality) });

export function reactionVideoPrompt({ persona, shot, direction }: Scene): string {
  const scene = sceneOf({ persona, shot }, true);
  return renderPromptSpec(
    {
      ...scene,
      task: `${scene.creator?.creator ?? 'The person'} reacts to something on their phone screen. No dialogue.`,
      direction: direction || 'genuinely surprised, hand over mouth, then a big smile',
      delivery: characterOf(persona),
      notes: ['One reaction, no talking, only small natural sounds.', CLIP_NOTE],
    },
    PROMPT_BUDGET.video,
  );
}

/** For the models that move a photo to a spoken line: the photo says the rest. */
export function avatarMotionPrompt({ persona, shot, direction }: Scene): string {
  return renderPromptSpec(
    {
      task: 'Talks straight to the phone camera, relaxed and natural; handheld selfie feel, small natural head and hand movements.',
      shot: withContent({ action: shot.action, motion: shot.motionBeats }),
      direction,
      delivery: characterOf(persona),
      negatives: negativesFor(persona && buildCreatorLock(persona), { video: true }),
    },
    PROMPT_BUDGET.avatar,
  );
}

export function lookPrompt(
  persona: Persona,
  { fromReferences }: { fromReferences: boolean },
): string {
  const room = cleanText(persona.style.setting) || 'their own home';
  const scene = sceneOf({ persona, shot: { location: { room } } }, false);
  return renderPromptSpec(
    {
      ...scene,
      task: fromReferences
        ? `A new candid selfie of ${scene.creator?.creator}: the same person as in the reference images, face, hair and build identical.`
        : `A candid smartphone selfie portrait of ${scene.creator?.creator}.`,
      direction:
        'Head and shoulders, looking at the camera, relaxed natural expression, realistic skin texture.',
    },
    PROMPT_BUDGET.image,
  );
}
