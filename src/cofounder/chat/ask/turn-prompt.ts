/** What the model is told before it reads the question. */

import { errorMessage } from '#common/error-message.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { createLogger } from '#node/logger.ts';
import { formatLibraryContextForContext, retrieveLibrary } from '../../context/library-context.ts';
import type { CofounderPreferences } from '../../context/preferences.ts';
import { buildAskSystemPrompt } from '../../context/system-prompt/ask-prompt.ts';
import {
  formatRecentAutonomousMessages,
  loadRecentAutonomousMessages,
} from '../../context/system-prompt/autonomous-messages.ts';
import { AGENTS_MD_PATH, loadLibraryContext } from '../../knowledge/documents.ts';
import { getActiveFactsForContext } from '../../memory/facts-and-episodes/facts.ts';
import {
  formatAppsContextForAsk,
  formatRecentResults,
  listUserAppsForOwner,
  loadRecentActionOutcomes,
} from '../app-context.ts';
import {
  formatReplyStyle,
  loadReplyStyle,
  REPLY_STYLE_KEY,
  type ReplyStyle,
} from './reply-style.ts';
import { buildReportContext, loadReportRow } from './report-context.ts';
import type { AskParams } from './types.ts';

const LIBRARY_DOCS_PER_TURN = 3;

const log = createLogger('cofounder-ask');

export type TurnPrompt = {
  /** The whole text, for the owner's present settings. */
  instructions: string;
  reportId: string | null;
  country: string;
};

/** What can't be read is left out: an answer without it is better than none. */
export async function buildTurnPrompt(
  params: AskParams,
  {
    prefs,
    theme,
    newStyle,
  }: { prefs: CofounderPreferences; theme: string; newStyle: ReplyStyle | null },
): Promise<TurnPrompt> {
  const { ownerEmail, appId, appIds, appName, scope } = params;
  const [facts, ownerApps, style, report, results, messages, library] = await Promise.all([
    orElse([], getActiveFactsForContext(ownerEmail, appId)),
    params.portfolioApps ?? orElse([], listUserAppsForOwner(ownerEmail)),
    newStyle ?? orElse(null, loadReplyStyle(ownerEmail)),
    orElse(null, loadReportRow(ownerEmail, appId, params.reportId, appIds)),
    orElse([], loadRecentActionOutcomes(ownerEmail, appId)),
    // Those may be about every app.
    appIds ? [] : orElse([], loadRecentAutonomousMessages(ownerEmail, appId)),
    orElse('', libraryFor(ownerEmail, appId, theme)),
  ]);
  const apps = appIds ? ownerApps.filter((app) => appIds.includes(app.appId)) : ownerApps;
  const instructions = [
    buildAskSystemPrompt(
      prefs,
      facts.filter(({ key }) => key !== REPLY_STYLE_KEY),
    ),
    formatReplyStyle(style),
    formatAppsContextForAsk(apps, appId, scope === 'portfolio' ? 'portfolio' : 'active') ||
      `\n\n## App\nThis conversation is about ${appName || 'the app'} (app_id: ${appId}).`,
    report ? buildReportContext(report) : '',
    formatRecentResults(results),
    formatRecentAutonomousMessages(messages),
    library,
  ].join('');
  return {
    instructions,
    reportId: report?.id ?? null,
    country: normalizeStoreCountry(report?.country, 'apple'),
  };
}

async function libraryFor(ownerEmail: string, appId: string, theme: string): Promise<string> {
  const always = await loadLibraryContext(ownerEmail, appId);
  const excludePaths = new Set([AGENTS_MD_PATH, ...always.alwaysInject.map(({ path }) => path)]);
  const limit = LIBRARY_DOCS_PER_TURN;
  const retrieved = await retrieveLibrary({ ownerEmail, appId, theme, excludePaths, limit });
  return formatLibraryContextForContext({ ...always, retrieved, retrievedFor: 'question' });
}

async function orElse<Value>(fallback: Value, reading: Promise<Value>): Promise<Value> {
  try {
    return await reading;
  } catch (error) {
    log.warn(`the prompt goes without a part: ${errorMessage(error)}`);
    return fallback;
  }
}
