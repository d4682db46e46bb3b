import type { PublicStudioFile } from '#bridge/ugc.ts';
import { asArray, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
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
import type { UgcRoutes } from './route-table.ts';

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

export const fileRoutes = {
  'GET ugc/studio/templates': () => ({ templates: templateLibrary(true) }),

  'GET ugc/studio/apps': async ({ accessToken }) => ({ apps: await listApps(accessToken) }),

  'GET ugc/studio/apps/:appId/screenshots?country': ({ params, query }) =>
    appScreenshots(params.appId, query.country),

  'GET ugc/studio/files': () => ({ files: listStudioFiles().map(publicFileSummary) }),

  'POST ugc/studio/files': ({ body }) => ({ file: createStudioFile(body) }),

  'GET ugc/studio/files/:fileId': ({ params }) => ({
    file: publicFile(requireStudioFile(params.fileId)),
  }),

  'PATCH ugc/studio/files/:fileId': ({ params, body }) => ({
    file: publicFile(updateStudioFile(params.fileId, { name: body.name, graph: body.graph })),
  }),

  'DELETE ugc/studio/files/:fileId': ({ params }) => {
    deleteStudioFile(params.fileId);
    return { deleted: true };
  },

  'POST ugc/studio/files/:fileId/runs': ({ params, body }) => {
    const file = requireStudioFile(params.fileId);
    const nodeIds = asArray(body.nodeIds).map(String);
    return body.dryRun === true ? quoteRun(file, nodeIds) : startStudioRun(file, nodeIds);
  },

  'GET ugc/studio/runs/:runId': ({ params }) => {
    const run = getRun(params.runId);
    if (!run) throw notFound('Run not found', 'STUDIO_RUN_NOT_FOUND');
    return { run };
  },
} satisfies Partial<UgcRoutes>;
