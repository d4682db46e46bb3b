import type { studioFileRoutes, studioQuoteRoutes } from '#common/api/ugc.ts';
import { asArray, asText, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import type { PublicStudioFile } from '#common/ugc.ts';
import { notFound } from '#ugc/errors.ts';
import { appScreenshots, listApps } from '../apps.ts';
import { requirePersona } from '../persona-records.ts';
import { getRun } from '../run-records.ts';
import {
  deleteStudioFile,
  insertStudioFile,
  listStudioFiles,
  MAX_FILE_NAME_CHARS,
  requireStudioFile,
  updateStudioFile,
} from '../studio-files.ts';
import { quoteRun, startStudioRun } from '../studio-runs.ts';
import { STUDIO_TEMPLATES, templateLibrary } from '../studio-templates.ts';
import { templateGraph } from '../template-graphs.ts';
import { publicFile, publicFileSummary } from './public-files.ts';
import type { StudioHandlers } from './route-table.ts';

function createStudioFile({ templateId, personaId, name }: LooseRecord): PublicStudioFile {
  const persona = trimmedText(personaId);
  if (persona) requirePersona(persona);
  const given = cutText(trimmedText(name) ?? '', MAX_FILE_NAME_CHARS);
  const template = STUDIO_TEMPLATES.find(({ id }) => id === templateId);
  const id = template?.id ?? 'blank';
  const usualName = !template || id === 'blank' ? 'Untitled' : template.name;
  const graph = templateGraph(id, persona);
  return publicFile(insertStudioFile({ name: given || usualName, graph, templateId: id }));
}

export const files: StudioHandlers<typeof studioFileRoutes> = {
  listTemplates: () => ({ templates: templateLibrary(true) }),

  listApps: async (_, accessToken) => ({ apps: await listApps(accessToken) }),

  getScreenshots: ({ appId, country }) =>
    appScreenshots(String(appId), asText(country) ?? undefined),

  listFiles: () => ({ files: listStudioFiles().map(publicFileSummary) }),

  createFile: (given) => ({ file: createStudioFile(given) }),

  getFile: ({ fileId }) => ({
    file: publicFile(requireStudioFile(String(fileId))),
  }),

  updateFile: ({ fileId, name, graph }) => ({
    file: publicFile(updateStudioFile(String(fileId), { name, graph })),
  }),

  deleteFile: ({ fileId }) => {
    deleteStudioFile(String(fileId));
    return { deleted: true };
  },

  startRun: ({ fileId, nodeIds }) =>
    startStudioRun(requireStudioFile(String(fileId)), asArray(nodeIds).map(String)),

  getRun: ({ runId }) => {
    const run = getRun(String(runId));
    if (!run) throw notFound('Run not found', 'STUDIO_RUN_NOT_FOUND');
    return { run };
  },
};

export const fileQuotes: StudioHandlers<Pick<typeof studioQuoteRoutes, 'startRun'>> = {
  startRun: ({ fileId, nodeIds }) =>
    quoteRun(requireStudioFile(String(fileId)), asArray(nodeIds).map(String)),
};
