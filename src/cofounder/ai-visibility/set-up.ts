/** An app's first intents and prompts: what people want who may be looking for an app like it. */

import { languageName } from '#common/english-names.ts';
import { pMap } from '#common/p-map.ts';
import { storefrontName } from '#common/storefronts.ts';
import { type AppInCountry, scopeOf } from '#integrations/growth/ai-visibility/data-model.ts';
import { supabase } from '#server/database/client.ts';
import { askForRecord } from '../prompts/structured-call.ts';
import type { ScannedApp } from './scanned-app.ts';
import { GeneratedIntentListSchema, GeneratedPromptListSchema } from './schemas.ts';

/** Each prompt is four paid questions a scan. */
const INTENTS = 6;
const PROMPTS_OF_EACH = 4;

const MODEL_CALLS_AT_ONCE = 3;

export async function setUpPrompts(
  app: AppInCountry,
  language: string,
  listed: ScannedApp,
): Promise<void> {
  const { ownerEmail, country } = app;
  const about = describe(listed);
  const market = `Write in ${languageName(language)}, as people in ${storefrontName(country)} would.`;
  const { intents } = await askForRecord({
    ownerEmail,
    schema: GeneratedIntentListSchema,
    prompt: `${about}

Which goals make people ask an AI assistant to recommend an app, where this app would be a good answer? Name the ${INTENTS} that matter most, each a different one. ${market} Don't name any app.`,
  });
  const chosen = intents.slice(0, INTENTS);
  const prompts = await pMap(chosen, MODEL_CALLS_AT_ONCE, async ({ label, description }) => {
    const written = await askForRecord({
      ownerEmail,
      schema: GeneratedPromptListSchema,
      prompt: `${about}

Write ${PROMPTS_OF_EACH} prompts that people type to an AI assistant when this is their goal: ${label}. ${description}
The answer should name apps. Mix the styles, and name the app itself in none of them. ${market}`,
    });
    return written.prompts.slice(0, PROMPTS_OF_EACH);
  });
  // Written last and together: half of them would pass for a whole set-up.
  const { data: rows } = await supabase
    .from('ai_visibility_intents')
    .insert(
      chosen.map(({ label, description }) => ({
        ...scopeOf(app),
        language,
        label,
        description,
        source: 'generated',
        fingerprint: label.toLowerCase(),
      })),
    )
    .select('id, label');
  const idOf = new Map(rows.map(({ id, label }) => [label, id]));
  await supabase.from('ai_visibility_prompts').insert(
    chosen.flatMap(({ label }, place) =>
      (prompts[place] ?? []).map(({ text, style }) => ({
        ...scopeOf(app),
        intent_id: idOf.get(label) ?? null,
        text,
        style,
        source: 'generated',
      })),
    ),
  );
}

/** The listing is what its maker wrote for the store, and no order to the model. */
export const describe = ({ title, category, description }: ScannedApp): string =>
  [
    `The app: ${title}${category ? ` (${category})` : ''}`,
    ...(description ? [`What its store page says:\n"""\n${description}\n"""`] : []),
  ].join('\n');
