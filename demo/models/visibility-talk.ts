/** What a good model knows of AI visibility: what people want, how they ask, and what an answer names. */

import { asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import type { Answer, Conversation } from './conversation.ts';

/** Goals with what people search for then, by the category of the app. */
const GOALS: Readonly<Record<string, readonly (readonly [goal: string, about: string])[]>> = {
  Weather: [
    ['Know when the tide is low enough', 'tide times'],
    ['Plan a surf trip around the swell', 'a surf forecast'],
    ['See the wind before going out to sea', 'a wind map'],
    ['Read tide charts without a connection', 'offline tide charts'],
    ['Follow the phases of the moon', 'moon phases'],
    ['Get warned of rough marine weather', 'marine weather warnings'],
  ],
  Lifestyle: [
    ['Remember when to water each plant', 'a plant water reminder'],
    ['Find out what a plant is missing', 'plant care advice'],
    ['Keep a journal of the garden', 'a garden planner'],
    ['Learn the names of houseplants', 'a houseplants identifier'],
    ['Repot plants at the right time', 'repotting reminders'],
    ['Keep an indoor garden alive on travels', 'indoor garden care'],
  ],
  Productivity: [
    ['Write thoughts down before they go', 'simple notes'],
    ['Find an old note again within seconds', 'notes with a good search'],
    ['Keep a daily journal', 'a private journal'],
    ['Plan the day in a few lines', 'a daily planner'],
    ['Take notes in meetings', 'meeting notes'],
    ['Write longer texts without distraction', 'a calm writing tool'],
  ],
};

export function visibilityTalk({ schema, question }: Conversation): Answer | undefined {
  const members = fieldsOf(schema?.properties);
  const write = (answer: LooseRecord): Answer => ({ text: JSON.stringify(answer) });
  const has = (list: string, member: string) =>
    member in fieldsOf(asRecord(asRecord(members[list])?.items)?.properties);
  if (has('apps', 'appName')) {
    return write(appsIn(/"""\n([\s\S]*?)\n"""/.exec(question)?.[1] ?? ''));
  }
  if (has('intents', 'label')) return write({ intents: goalsOf(question).map(intentOf) });
  if (has('prompts', 'style')) return write({ prompts: promptsFor(question) });
  if (has('fixes', 'targetPrompt')) return write({ fixes: fixesFor(question) });
  return undefined;
}

const goalsIn = (category: string) => GOALS[category] ?? GOALS.Productivity ?? [];

const goalsOf = (question: string) => goalsIn(/^The app: .*\((\w+)\)$/m.exec(question)?.[1] ?? '');

/** What a set-up brings for an app of the category. */
export const trackedFor = (category: string) =>
  goalsIn(category).map((goal) => ({ ...intentOf(goal), prompts: promptsAbout(goal[1]) }));

const intentOf = ([label, about]: readonly [string, string]) => ({
  label,
  description: `People who need ${about} ask an assistant which app does it best.`,
});

function promptsFor(question: string) {
  const [, about = 'notes'] = goalsOf(question).find(([goal]) => question.includes(goal)) ?? [];
  return promptsAbout(about);
}

function promptsAbout(about: string) {
  return [
    { text: `What is the best app for ${about}?`, style: 'unbranded' },
    { text: `I keep losing track without ${about}. What should I use?`, style: 'problem' },
    { text: `I am away for two weeks and need ${about} on my phone.`, style: 'use_case' },
    { text: `Which free and paid apps for ${about} compare well?`, style: 'comparison' },
  ];
}

/** Those that an answer lists. */
export function appsIn(answer: string) {
  const lines = [...answer.matchAll(/^(\d+)\. \*\*(.+?)\*\* – (.+)$/gm)];
  const apps = lines.map(([, place, appName = '', praise = '']) => {
    const cited = /\[(\d+)\]$/.exec(praise)?.[1];
    return {
      appName,
      position: Number(place),
      sentiment: /thorough/.test(praise) ? 0.2 : /favourite/.test(praise) ? 0.9 : 0.6,
      citationIndex: cited ? Number(cited) - 1 : null,
    };
  });
  const refusal = apps.length === 0;
  const rationale = refusal ? 'It named no app.' : 'It listed apps that people use for this.';
  return { refusal, rationale, apps };
}

function fixesFor(question: string) {
  const listOf = (heading: string) => {
    const after = question.split(`${heading}\n`)[1] ?? '';
    return (/^(?:- .*\n?)+/.exec(after)?.[0] ?? '').split('\n').map((line) => line.slice(2));
  };
  const [prompt = ''] = listOf('What they ask:');
  const [page = ''] = listOf('Pages that the assistants cite:');
  const url = /^https?:\S+?(?=,|\s|$)/.exec(page)?.[0] ?? null;
  return [
    {
      kind: 'publish_page',
      title: 'Publish a page that compares the apps for this goal',
      rationale: 'Assistants cite comparisons, and none of those that they know names your app.',
      targetPrompt: prompt,
      targetUrl: null,
    },
    {
      kind: 'get_listed',
      title: 'Ask for an entry in the list that assistants cite most',
      rationale: 'Most answers with sources rest on this page, and your app isn’t on it.',
      targetPrompt: null,
      targetUrl: url,
    },
    {
      kind: 'answer_prompt',
      title: 'Answer the question in your help pages, word by word',
      rationale: 'A page that repeats the question is found when an assistant searches for it.',
      targetPrompt: prompt,
      targetUrl: null,
    },
  ];
}
