/** Answers the paths of the SEO service from this machine, for pages that ask it instead of the cloud. */

import { type LocalSeoReply, type LocalSeoRequest, NO_PROVIDER_KEY } from '#bridge/seo.ts';
import { ProviderUnavailableError } from '#integrations/dataforseo.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { createLogger } from '#node/logger.ts';
import { LocalSeoError, notFound, storeFailure, unsupported } from '../errors.ts';
import { handleAudits } from './audits.ts';
import { handleCompetitors, handleGaps } from './competitors.ts';
import { handleDomain } from './domain.ts';
import { handleKeywords } from './keywords.ts';
import { handleProjects } from './projects.ts';
import { readRequest, type SeoRequest } from './read-input.ts';
import { handleResearch } from './research.ts';
import { handleSettings } from './settings.ts';

const log = createLogger('seo-local');

type Handler = (request: SeoRequest, database: DesktopDatabase) => Promise<object>;

const HANDLERS = new Map<string, Handler>([
  ['projects', handleProjects],
  ['keywords', handleKeywords],
  ['research', handleResearch],
  ['competitors', handleCompetitors],
  ['gaps', handleGaps],
  ['settings', handleSettings],
  ['domain', handleDomain],
  ['audits', handleAudits],
]);

/** What only the hosted service does. */
const HOSTED_ONLY = new Map([
  ['opportunities', 'Link building'],
  ['threads', 'Outreach'],
  ['backlinks', 'Backlink monitoring'],
  ['complaints', 'Complaint mining'],
  ['briefs', 'Page briefs'],
  ['templates', 'Programmatic page templates'],
]);

export async function handleLocalSeoRequest(
  asked: LocalSeoRequest,
  database: DesktopDatabase,
): Promise<object> {
  const { root, request } = readRequest(asked);
  const feature = HOSTED_ONLY.get(root);
  if (feature) throw unsupported(feature);
  const handle = HANDLERS.get(root);
  if (!handle) throw notFound(`Unknown SEO route: ${asked.path}`);
  try {
    return await handle(request, database);
  } catch (error) {
    const message = storeFailure(error);
    if (!message) throw error;
    log.error(`${asked.method} ${asked.path} failed`, error);
    throw new LocalSeoError('LOCAL_ERROR', message, 500);
  }
}

/** Refusals are replies too, with what pages tell them apart by. */
export async function answerSeoRequest(
  request: LocalSeoRequest,
  database: DesktopDatabase,
): Promise<LocalSeoReply> {
  try {
    return { ok: true, data: await handleLocalSeoRequest(request, database) };
  } catch (error) {
    const message = error instanceof Error ? error.message : 'Local SEO request failed';
    if (error instanceof LocalSeoError) {
      return { ok: false, code: error.code, status: error.status, message };
    }
    if (error instanceof ProviderUnavailableError) {
      return { ok: false, code: NO_PROVIDER_KEY, status: 500, message };
    }
    log.error(`${request.method} ${request.path} failed`, error);
    return { ok: false, code: 'LOCAL_ERROR', status: 500, message };
  }
}
