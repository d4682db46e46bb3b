import type { personaRoutes } from '#common/api/ugc.ts';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import type { PersonaInput } from '#ugc/persona.ts';
import { listPersonas, requirePersona } from '../persona-records.ts';
import { createPersona, generateLooks, setPersonaReferences, updatePersona } from '../personas.ts';
import { publicPersona } from './public-files.ts';
import type { StudioHandlers } from './route-table.ts';

const TEXTS = [
  ...['name', 'status', 'bio', 'story', 'personality', 'appearance', 'voice', 'lane'],
] as const;

/** A value of another type counts as not given. */
function personaInput(body: LooseRecord): PersonaInput {
  const text = (value: unknown) => (typeof value === 'string' ? value : undefined);
  const textOrNull = (value: unknown) => (value === null ? null : text(value));
  const texts = (value: unknown) => (Array.isArray(value) ? asArray(value).map(String) : undefined);
  const { identity, signatureDetails, imperfections, cameraHabits } = body;
  const { voiceProfile, neverChange, formats } = body;
  return {
    ...Object.fromEntries(TEXTS.map((field) => [field, text(body[field])])),
    appId: textOrNull(body.appId),
    voiceId: textOrNull(body.voiceId),
    style: asRecord(body.style) ?? undefined,
    contentPillars: texts(body.contentPillars),
    platforms: texts(body.platforms),
    ...{ identity, signatureDetails, imperfections, cameraHabits },
    ...{ voiceProfile, neverChange, formats },
  };
}

export const personas: StudioHandlers<typeof personaRoutes> = {
  listPersonas: () => ({ personas: listPersonas().map(publicPersona) }),

  createPersona: (given) => ({
    persona: publicPersona(createPersona(personaInput(given))),
  }),

  updatePersona: ({ personaId, ...fields }) => ({
    persona: publicPersona(updatePersona(String(personaId), personaInput(fields))),
  }),

  setReferences: ({ personaId, assetIds }) => ({
    persona: publicPersona(setPersonaReferences(String(personaId), asArray(assetIds))),
  }),

  generateLooks: async ({ personaId, count }) => {
    const { id, status, costUsd } = await generateLooks(requirePersona(String(personaId)), count);
    return { jobId: id, status, costUsd };
  },
};
