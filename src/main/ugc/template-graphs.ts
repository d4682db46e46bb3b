/** The graphs of the templates. The order of nodes and edges counts: it numbers labels and shots. */

import type { LooseRecord } from '#common/loose-values.ts';
import { DEFAULT_IMAGE_MODEL, DEFAULT_VIDEO_MODEL } from '#common/media-models/catalogue.ts';
import {
  outputPortOf,
  type Shot,
  type StudioGraph,
  type StudioGraphEdge,
  type StudioGraphNode,
  type StudioNodeKind,
} from '#common/studio-graph.ts';
import { edgeId, nid } from './studio-graph.ts';

type Node = StudioGraphNode;

/** The columns of the canvas. */
const SOURCES = 0;
const PHOTOS = 380;
const CLIPS = 760;
const EDIT = 1140;
const REVIEW = 1520;

const node = (kind: StudioNodeKind, x: number, y: number, data: LooseRecord): Node => ({
  id: nid(kind),
  kind,
  position: { x, y },
  data,
});

function link(source: Node, target: Node, targetHandle: string): StudioGraphEdge {
  const sourceHandle = outputPortOf(source);
  if (!sourceHandle) throw new Error(`${source.kind} has no output`);
  const ends = { source: source.id, target: target.id, targetHandle };
  return { id: edgeId(ends), ...ends, sourceHandle };
}

const creatorNode = (personaId: string | null) => node('persona', SOURCES, 0, { personaId });

/** `shot` names the room, the light and what the creator does. */
const sceneNode = (y: number, text: string, shot?: [room: string, light: string, action: string]) =>
  node('text', SOURCES, y, {
    role: 'scene',
    text,
    ...(shot && {
      shot: { location: { room: shot[0], light: shot[1] }, action: shot[2] } satisfies Shot,
    }),
  });

const scriptNode = (y: number, text: string) => node('text', SOURCES, y, { role: 'script', text });

const moodNode = (y: number, text: string) => node('text', SOURCES, y, { role: 'prompt', text });

const appNode = (y: number) =>
  node('app', SOURCES, y, { appId: null, screenshotUrls: [], selectedIndex: 0 });

const PHOTO = { modelId: DEFAULT_IMAGE_MODEL, prompt: '', count: 1, aspectRatio: '9:16' };

const photoNode = (y: number, data: { label?: string; count?: number } = {}) =>
  node('image', PHOTOS, y, { ...PHOTO, ...data });

/** The creator holds the app up, a screenshot further each time. */
const phoneShots = (firstY: number, step: number, ...settings: string[]): Node[] =>
  settings.map((prompt, index) =>
    node('image', PHOTOS, firstY + index * step, {
      ...PHOTO,
      preset: 'phone-in-hand',
      prompt,
      appScreenshotIndex: index,
    }),
  );

const CLIP = { modelId: DEFAULT_VIDEO_MODEL, aspectRatio: '9:16' };

const clipNode = () =>
  node('video', CLIPS, 0, { ...CLIP, prompt: '', durationSec: 6, audio: true });

const reactionNode = (prompt: string) =>
  node('video', CLIPS, 0, { ...CLIP, preset: 'reaction', prompt, durationSec: 4, audio: false });

const voiceoverNode = (y: number) => node('voiceover', CLIPS, y, { text: '' });

const musicNode = (x: number, y: number) =>
  node('music', x, y, { modelId: 'lyria2', prompt: '', seconds: 30 });

const captionsNode = (y: number, hook: string, lines: string[]) =>
  node('captions', CLIPS, y, { hook, lines, cta: 'Free on the App Store' });

const editNode = (y: number, changes: LooseRecord = {}) =>
  node('sequence', EDIT, y, {
    transition: 'cut',
    phoneLook: true,
    duckUnderSpeech: true,
    addMusic: false,
    endCardSeconds: 2,
    ...changes,
  });

const reviewNode = (x: number, y: number) => node('output', x, y, { caption: '' });

const photoEdges = (creator: Node, scene: Node, photo: Node) => [
  link(creator, photo, 'persona'),
  link(scene, photo, 'prompt'),
];

const phoneEdges = (creator: Node, app: Node, phones: readonly Node[]) =>
  phones.flatMap((phone) => [link(creator, phone, 'persona'), link(app, phone, 'images')]);

/** A talking clip with what it needs. */
function talkingShot(creator: Node, frame: Node, script: Node, scene: Node) {
  const clip = clipNode();
  const edges = [
    link(creator, clip, 'persona'),
    link(frame, clip, 'image'),
    link(script, clip, 'script'),
    link(scene, clip, 'prompt'),
  ];
  return { clip, edges };
}

type Cut = {
  shots: readonly Node[];
  voiceover?: Node;
  music?: Node;
  captions: Node;
  app: Node;
  edit: Node;
  review: Node;
};

/** All that goes into the edit, and the edit on to its review. */
const cutEdges = ({ shots, voiceover, music, captions, app, edit, review }: Cut) => [
  ...shots.map((shot) => link(shot, edit, 'shots')),
  ...(voiceover ? [link(voiceover, edit, 'voiceover')] : []),
  ...(music ? [link(music, edit, 'music')] : []),
  link(captions, edit, 'captions'),
  link(app, edit, 'app'),
  link(edit, review, 'media'),
];

type Builder = (personaId: string | null) => StudioGraph;

const blank: Builder = (personaId) => ({
  nodes: personaId ? [creatorNode(personaId)] : [],
  edges: [],
});

const talkingClip: Builder = (personaId) => {
  const creator = creatorNode(personaId);
  const scene = sceneNode(240, 'sitting at their desk, turning to the camera', [
    'small home office',
    'window light from the side',
    'turns from the laptop to the camera',
  ]);
  const still = photoNode(0);
  const script = scriptNode(500, "Okay, I didn't expect this app to actually change my routine…");
  const { clip, edges } = talkingShot(creator, still, script, scene);
  const review = reviewNode(EDIT, 120);
  return {
    nodes: [creator, scene, still, script, clip, review],
    edges: [...photoEdges(creator, scene, still), ...edges, link(clip, review, 'media')],
  };
};

const personaStills: Builder = (personaId) => {
  const creator = creatorNode(personaId);
  const scene = sceneNode(240, 'a candid moment using the app on their phone');
  const photos = photoNode(0, { count: 4 });
  return { nodes: [creator, scene, photos], edges: photoEdges(creator, scene, photos) };
};

/** A silent reaction, then the app on the creator's phone. */
function reactionStory(
  personaId: string | null,
  story: { scene: Node; app: Node; phones: Node[]; reaction: Node; captions: Node },
): StudioGraph {
  const { scene, app, phones, reaction, captions } = story;
  const creator = creatorNode(personaId);
  const hook = photoNode(0, { label: 'Hook frame' });
  const edit = editNode(200);
  const review = reviewNode(REVIEW, 260);
  return {
    nodes: [creator, scene, app, hook, ...phones, reaction, captions, edit, review],
    edges: [
      ...photoEdges(creator, scene, hook),
      link(creator, reaction, 'persona'),
      link(hook, reaction, 'image'),
      ...phoneEdges(creator, app, phones),
      ...cutEdges({ shots: [reaction, ...phones], captions, app, edit, review }),
    ],
  };
}

const povTutorial: Builder = (personaId) =>
  reactionStory(personaId, {
    scene: sceneNode(
      260,
      'at their desk late in the evening, looking straight into the phone camera',
      ['small home office', 'warm desk lamp', 'looks up at the camera'],
    ),
    app: appNode(560),
    phones: phoneShots(
      340,
      340,
      'at their desk, holding the phone up to show the app',
      'on the couch, tilting the phone toward the camera',
      'walking in the kitchen, showing the result on the phone',
    ),
    reaction: reactionNode('shocked, hand over mouth, then a slow grin'),
    captions: captionsNode(420, 'POV: you finally found an app that fixes this', [
      '',
      'open the app',
      'set it up in ten seconds',
      'watch what happens',
    ]),
  });

const reactionHook: Builder = (personaId) =>
  reactionStory(personaId, {
    scene: sceneNode(260, 'in bed at night, the phone lighting their face', [
      'bedroom',
      'phone glow',
      'looks up from the phone at the camera',
    ]),
    app: appNode(520),
    phones: phoneShots(340, 340, 'in bed, turning the phone toward the camera'),
    reaction: reactionNode('eyes go wide, slowly covers mouth, then laughs'),
    captions: captionsNode(420, 'wait… this app does WHAT', ['', 'this']),
  });

/** An opening line on camera, then the creator's voice over the app on their phone. */
function spokenStory(
  personaId: string | null,
  story: { scene: Node; opening: string; narration: string; phones: Node[]; captions: Node },
  editY = 200,
): StudioGraph {
  const { scene, phones, captions } = story;
  const creator = creatorNode(personaId);
  const opening = scriptNode(520, story.opening);
  const narration = scriptNode(700, story.narration);
  const app = appNode(900);
  const frame = photoNode(0, { label: 'First frame' });
  const { clip, edges } = talkingShot(creator, frame, opening, scene);
  const voiceover = voiceoverNode(440);
  const edit = editNode(editY, { voiceoverAfterShots: 1 });
  const review = reviewNode(REVIEW, editY + 60);
  return {
    nodes: [
      ...[creator, scene, opening, narration, app],
      ...[frame, ...phones, clip, voiceover, captions, edit, review],
    ],
    edges: [
      ...photoEdges(creator, scene, frame),
      ...edges,
      ...phoneEdges(creator, app, phones),
      link(creator, voiceover, 'persona'),
      link(narration, voiceover, 'script'),
      ...cutEdges({ shots: [clip, ...phones], voiceover, captions, app, edit, review }),
    ],
  };
}

const testimonialBroll: Builder = (personaId) =>
  spokenStory(personaId, {
    scene: sceneNode(260, 'sitting on the couch, talking to the camera', [
      'living room',
      'soft window light',
      'turns to the camera and starts talking',
    ]),
    opening: 'Okay, I have to tell you about this app.',
    narration:
      'I tried it for a week. It takes ten seconds a day, and honestly it changed my routine.',
    phones: phoneShots(
      360,
      340,
      'on the couch, holding the phone toward the camera',
      'at the kitchen table, scrolling the app',
    ),
    captions: captionsNode(680, '', []),
  });

const problemSolution: Builder = (personaId) =>
  spokenStory(personaId, {
    scene: sceneNode(260, 'on the couch at night, tired, talking to the camera', [
      'living room',
      'dim lamp light',
      'sighs and looks into the camera',
    ]),
    opening: "Every night I'd tell myself I'd fix this tomorrow. I never did.",
    narration:
      'Then I found this app. You set it up once, it reminds you at the right moment, and you can actually see it working.',
    phones: phoneShots(
      360,
      340,
      'same couch next morning, holding the phone toward the camera',
      'at the kitchen table, tapping through the app',
    ),
    captions: captionsNode(680, 'I kept putting this off…', [
      '',
      'until this',
      'now it just happens',
    ]),
  });

const threeReasons: Builder = (personaId) =>
  spokenStory(
    personaId,
    {
      scene: sceneNode(260, 'at their desk, leaning into the camera like telling a friend', [
        'bright home office',
        'daylight from a window',
        'leans in toward the camera',
      ]),
      opening: 'Three reasons this app stayed on my home screen.',
      narration:
        'One: it takes ten seconds. Two: it actually remembers for me. Three: I can see my progress every single day.',
      phones: phoneShots(
        340,
        340,
        'at the desk, holding the phone up to the camera',
        'on the couch, tilting the phone toward the camera',
        'walking outside, showing the phone screen',
      ),
      captions: captionsNode(680, '3 reasons I kept this app', [
        '',
        '1. ten seconds a day',
        '2. it remembers for me',
        '3. I see my progress',
      ]),
    },
    240,
  );

const voiceoverTutorial: Builder = (personaId) => {
  const creator = creatorNode(personaId);
  const narration = scriptNode(
    260,
    "Here's how I use it. Open the app, pick what you want to work on, and hit start. That's it — it handles the rest.",
  );
  const app = appNode(480);
  const shots = phoneShots(
    0,
    340,
    'at the desk, holding the phone close to the camera',
    'same desk, thumb on the screen',
    'same desk, showing the finished screen',
  );
  const voiceover = voiceoverNode(200);
  const captions = captionsNode(440, 'How I actually use it', []);
  const edit = editNode(200);
  const review = reviewNode(REVIEW, 260);
  return {
    nodes: [creator, narration, app, ...shots, voiceover, captions, edit, review],
    edges: [
      ...phoneEdges(creator, app, shots),
      link(creator, voiceover, 'persona'),
      link(narration, voiceover, 'script'),
      ...cutEdges({ shots, voiceover, captions, app, edit, review }),
    ],
  };
};

const WITH_MUSIC = { addMusic: true, phoneLook: false };

const beforeAfter: Builder = (personaId) => {
  const creator = creatorNode(personaId);
  const scene = sceneNode(
    260,
    'slumped on the couch at night, frustrated, staring at a messy phone screen',
    ['living room', 'cold phone glow, dark room', 'rubs their forehead'],
  );
  const app = appNode(520);
  const mood = moodNode(740, 'upbeat lo-fi beat, warm and hopeful, no vocals');
  const before = photoNode(0, { label: 'Before' });
  const after = phoneShots(
    340,
    340,
    'same couch in the morning sun, relaxed, smiling and showing the phone',
  );
  const music = musicNode(PHOTOS, 680);
  const captions = captionsNode(300, '', ['before', 'after this app']);
  const edit = editNode(200, WITH_MUSIC);
  const review = reviewNode(REVIEW, 260);
  return {
    nodes: [creator, scene, app, mood, before, ...after, music, captions, edit, review],
    edges: [
      ...photoEdges(creator, scene, before),
      ...phoneEdges(creator, app, after),
      link(mood, music, 'prompt'),
      ...cutEdges({ shots: [before, ...after], music, captions, app, edit, review }),
    ],
  };
};

const dayInTheLife: Builder = (personaId) => {
  const creator = creatorNode(personaId);
  const moments = [
    'making coffee in the kitchen, early morning light',
    'at the desk working on a laptop, focused',
    'out for a walk in the park, late afternoon',
  ].map((text, index) => ({
    scene: sceneNode(260 + index * 260, text),
    photo: photoNode(index * 340),
  }));
  const app = appNode(1060);
  const mood = moodNode(1280, 'chill morning acoustic beat, light and warm, no vocals');
  const evening = phoneShots(
    1020,
    340,
    'on the couch in the evening, showing the app on the phone',
  );
  const music = musicNode(CLIPS, 600);
  const captions = captionsNode(300, 'a day in my life', ['7am', '10am', '5pm', 'and every night']);
  const edit = editNode(300, WITH_MUSIC);
  const review = reviewNode(REVIEW, 360);
  return {
    nodes: [
      creator,
      ...moments.flatMap(({ scene, photo }) => [scene, photo]),
      ...[app, mood, ...evening, music, captions, edit, review],
    ],
    edges: [
      ...moments.flatMap(({ scene, photo }) => photoEdges(creator, scene, photo)),
      ...phoneEdges(creator, app, evening),
      link(mood, music, 'prompt'),
      ...cutEdges({
        shots: [...moments.map(({ photo }) => photo), ...evening],
        ...{ music, captions, app, edit, review },
      }),
    ],
  };
};

const BUILDERS = new Map<string, Builder>(
  Object.entries({
    'talking-clip': talkingClip,
    'pov-tutorial': povTutorial,
    'testimonial-broll': testimonialBroll,
    'problem-solution': problemSolution,
    'three-reasons': threeReasons,
    'voiceover-tutorial': voiceoverTutorial,
    'before-after': beforeAfter,
    'day-in-the-life': dayInTheLife,
    'reaction-hook': reactionHook,
    'persona-stills': personaStills,
  }),
);

/** A new graph of the template; an unknown one is blank. */
export const templateGraph = (templateId: string, personaId: string | null): StudioGraph =>
  (BUILDERS.get(templateId) ?? blank)(personaId);
