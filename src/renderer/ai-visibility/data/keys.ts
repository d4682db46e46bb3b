/** What a change outdates is everything below one of these keys. */

import type { AiVisibilityModel } from '#common/ai-visibility.ts';

/** Null while none is chosen; its query waits then. */
type Id = string | null;

const all = ['ai-visibility'] as const;
const of = (what: string, ...rest: (string | number | null)[]) => [
  ...all,
  what,
  ...rest.map((part) => part ?? '_'),
];

export const aiVisibilityKeys = {
  all,
  catalog: () => of('catalog'),
  settings: (app: Id, country: string) => of('settings', app, country),
  status: (app: Id, country: string) => of('status', app, country),
  storefronts: (app: Id) => of('storefronts', app),
  intents: (app: Id, country: string, model: AiVisibilityModel) =>
    of('intents', app, country, model),
  intentDetail: (app: Id, intent: Id, country: string, model: AiVisibilityModel) =>
    of('intent', app, intent, country, model),
  intentSources: (app: Id, intent: Id, country: string) =>
    of('intent-sources', app, intent, country),
  competitors: (app: Id, country: string, model: AiVisibilityModel, days: number) =>
    of('competitors', app, country, model, days),
  overview: (app: Id, country: string, model: AiVisibilityModel) =>
    of('overview', app, country, model),
  trend: (app: Id, country: string, model: AiVisibilityModel, days: number, intent: Id) =>
    of('trend', app, country, model, days, intent),
  runs: (app: Id, country: string) => of('runs', app, country),
  runDetail: (app: Id, country: string, run: Id) => of('run', app, country, run),
  answer: (app: Id, answer: Id) => of('answer', app, answer),
  opportunities: (app: Id, country: string, days: number) =>
    of('opportunities', app, country, days),
  fixes: (app: Id, country: string, intent: Id) => of('fixes', app, country, intent),
  fixesOfApp: (app: Id) => of('fixes', app),
};
