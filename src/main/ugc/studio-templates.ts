/** The templates that a studio file can begin with: what the gallery shows of each, and its price. */

import { asText } from '#common/loose-values.ts';
import type { LibraryTemplate, StudioTemplate, TemplateStep } from '#common/ugc.ts';
import { estimateGraphUsd } from './run-planning/estimate.ts';
import { templateGraph } from './template-graphs.ts';

const CREATOR = ['creator'] as const;
const CREATOR_AND_APP = ['creator', 'app'] as const;

export const STUDIO_TEMPLATES: readonly Omit<StudioTemplate, 'preview'>[] = [
  {
    id: 'blank',
    name: 'Blank',
    description: 'An empty canvas.',
    category: 'blank',
    bestFor: 'Building your own flow from scratch.',
    needs: [],
    durationSec: 0,
  },
  {
    id: 'talking-clip',
    name: 'Talking clip',
    description:
      'Persona → first frame in a scene → talking video with your script → review in UGC.',
    category: 'talking',
    bestFor: 'One honest line on camera — the classic UGC ad.',
    needs: CREATOR,
    durationSec: 6,
  },
  {
    id: 'pov-tutorial',
    name: 'POV tutorial',
    description:
      "Reaction hook → the app step by step on the creator's phone → captions and an end card, cut into one video.",
    category: 'tutorial',
    bestFor: 'Showing how the app works in three steps.',
    needs: CREATOR_AND_APP,
    durationSec: 12,
  },
  {
    id: 'testimonial-broll',
    name: 'Testimonial + b-roll',
    description:
      'The creator says an opening line on camera, then narrates over the app on their phone → one edited video.',
    category: 'talking',
    bestFor: 'A personal recommendation with the app on screen.',
    needs: CREATOR_AND_APP,
    durationSec: 14,
  },
  {
    id: 'problem-solution',
    name: 'Problem → solution',
    description:
      'The creator names the problem on camera, then their voice walks through the fix in the app, with captions.',
    category: 'talking',
    bestFor: 'Apps that fix one clear, relatable pain.',
    needs: CREATOR_AND_APP,
    durationSec: 14,
  },
  {
    id: 'three-reasons',
    name: '3 reasons',
    description:
      "A spoken hook, then three numbered reasons, each on the app screen in the creator's hand, narrated in their voice.",
    category: 'tutorial',
    bestFor: 'Listicles: three features or three wins.',
    needs: CREATOR_AND_APP,
    durationSec: 15,
  },
  {
    id: 'voiceover-tutorial',
    name: 'Voiceover tutorial',
    description:
      "No talking head: the app on the creator's phone, step by step, with their voice and word-by-word captions.",
    category: 'tutorial',
    bestFor: 'Walkthroughs where the screen does the talking.',
    needs: CREATOR_AND_APP,
    durationSec: 12,
  },
  {
    id: 'before-after',
    name: 'Before / after',
    description: "A frustrated 'before' shot, an 'after' with the app in hand, captions and music.",
    category: 'story',
    bestFor: 'Transformations: habits, money, photos, focus.',
    needs: CREATOR_AND_APP,
    durationSec: 8,
  },
  {
    id: 'day-in-the-life',
    name: 'Day in the life',
    description:
      "Four moments of the creator's day, the app in one of them, with captions and music.",
    category: 'story',
    bestFor: 'Lifestyle apps that fit into a routine.',
    needs: CREATOR_AND_APP,
    durationSec: 11,
  },
  {
    id: 'reaction-hook',
    name: 'Reaction hook',
    description:
      'A silent reaction, a hook caption, the app on their phone and an end card — a 6-second scroll-stopper.',
    category: 'story',
    bestFor: 'Testing hooks fast and cheap.',
    needs: CREATOR_AND_APP,
    durationSec: 7,
  },
  {
    id: 'persona-stills',
    name: 'Persona stills',
    description: 'Persona + a scene prompt → consistent photos for slideshows and covers.',
    category: 'stills',
    bestFor: 'Carousels, covers and profile photos.',
    needs: CREATOR,
    durationSec: 0,
  },
];

/** What one does in a template, a column of the canvas after the other; like steps stand once. */
function templateSteps(templateId: string): TemplateStep[] {
  if (templateId === 'blank') return [];
  const steps = new Map<string, TemplateStep>();
  const nodes = templateGraph(templateId, null).nodes.toSorted(
    ({ position: a }, { position: b }) => a.x - b.x || a.y - b.y,
  );
  for (const { kind, position, data } of nodes) {
    if (kind === 'persona') continue;
    const variant = asText(kind === 'text' ? data.role : data.preset);
    const key = [position.x, kind, variant].join();
    if (!steps.has(key)) steps.set(key, { kind, ...(variant && { variant }) });
  }
  return [{ kind: 'persona' }, ...steps.values()];
}

export const templateLibrary = (withUsd: boolean): LibraryTemplate[] =>
  STUDIO_TEMPLATES.map((template) => ({
    ...template,
    preview: template.id === 'blank' ? null : `flows/${template.id}.webp`,
    steps: templateSteps(template.id),
    ...(withUsd && { estimatedUsd: estimateGraphUsd(templateGraph(template.id, null)) }),
  }));
