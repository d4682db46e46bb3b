/** What the model is told before it reads the question. */

import { AGENTS_MD_PATH } from '#common/api/documents.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { normalizeStoreCountry } from '#common/store-platform.ts';
import { optional } from '#server/optional.ts';
import { loadLibraryContext } from '../../knowledge/documents.ts';
import {
  formatLibraryContextForContext,
  retrieveLibrary,
} from '../../knowledge/library-context.ts';
import { formatCompanyContextForContext } from '../../knowledge/profile-text.ts';
import { loadCompanyContext } from '../../knowledge/profiles.ts';
import { getActiveFactsForContext } from '../../memory/facts-and-episodes/facts.ts';
import { buildAskSystemPrompt } from '../../prompts/ask-prompt.ts';
import {
  formatRecentAutonomousMessages,
  loadRecentAutonomousMessages,
} from '../../prompts/autonomous-messages.ts';
import { formatAppsContextForAsk, listUserAppsForOwner } from '../app-context.ts';
import { formatRecentResults, loadRecentActionOutcomes } from '../recent-results.ts';
import { businessTotalsFor } from './business-totals.ts';
import {
  formatReplyStyle,
  loadReplyStyle,
  REPLY_STYLE_KEY,
  type ReplyStyle,
} from './reply-style.ts';
import { buildReportContext, loadReportRow, loadUrgentElsewhere } from './report-context.ts';
import type { AskParams } from './types.ts';

const LIBRARY_DOCS_PER_TURN = 3;

type TurnPrompt = {
  /** The whole text, for the owner's present settings. */
  instructions: string;
  reportId: string | null;
  country: string;
};

/** An answer without what can't be read is better than none, as long as it says so. */
export async function buildTurnPrompt(
  params: AskParams,
  {
    prefs,
    theme,
    newStyle,
  }: {
    prefs: CofounderPreferences;
    /** For the search in the owner's documents. */
    theme: string;
    newStyle: ReplyStyle | null;
  },
): Promise<TurnPrompt> {
  const { ownerEmail, appId, appIds, appName, scope } = params;
  const unread: string[] = [];
  const part = <Value>(what: string, empty: Value, reading: Promise<Value>) =>
    optional(what, empty, reading, () => unread.push(what));
  const [facts, ownerApps, style, report, results, messages, library, profile, totals] =
    await Promise.all([
      part('what you remember', [], getActiveFactsForContext(ownerEmail, appId)),
      params.portfolioApps ??
        part("the list of the owner's apps", [], listUserAppsForOwner(ownerEmail)),
      newStyle ?? part('how long answers are to be', null, loadReplyStyle(ownerEmail)),
      part('the latest briefing', null, loadReportRow(ownerEmail, appId, params.reportId, appIds)),
      part('what came of recent changes', [], loadRecentActionOutcomes(ownerEmail, appId)),
      // Those may be about every app.
      appIds
        ? []
        : part('your latest messages', [], loadRecentAutonomousMessages(ownerEmail, appId)),
      part("the owner's documents", '', libraryFor(ownerEmail, appId, theme)),
      part(
        "the company's profile and its rules",
        { company: null, app: null },
        loadCompanyContext(ownerEmail, appId),
      ),
      // The company's money is no matter of a member of some apps.
      appIds ? '' : businessTotalsFor(ownerEmail, scope === 'portfolio' ? null : appId),
    ]);
  const apps = appIds ? ownerApps.filter((app) => appIds.includes(app.appId)) : ownerApps;
  const urgent = loadUrgentElsewhere(ownerEmail, appId, apps);
  const instructions = [
    buildAskSystemPrompt(
      prefs,
      facts.filter(({ key }) => key !== REPLY_STYLE_KEY),
    ),
    formatCompanyContextForContext(profile),
    formatReplyStyle(style),
    formatAppsContextForAsk(apps, appId, scope === 'portfolio' ? 'portfolio' : 'active') ||
      `\n\n## App\nThis conversation is about ${appName || 'the app'} (app_id: ${appId}).`,
    report ? buildReportContext(report) : '',
    await part('what is urgent in other apps', '', urgent),
    totals,
    formatRecentResults(results),
    formatRecentAutonomousMessages(messages),
    library,
    unread.length > 0 ? unreadNote(unread) : '',
  ].join('');
  return {
    instructions,
    reportId: report?.id ?? null,
    country: normalizeStoreCountry(report?.country, 'apple'),
  };
}

const unreadNote = (parts: readonly string[]) => `

## Couldn't be read just now
${parts.map((part) => `- ${part}`).join('\n')}
They are missing above for that reason alone. When the question touches them, say that they couldn't be read; never that there is nothing.`;

async function libraryFor(ownerEmail: string, appId: string, theme: string): Promise<string> {
  const always = await loadLibraryContext(ownerEmail, appId);
  const excludePaths = new Set([AGENTS_MD_PATH, ...always.alwaysInject.map(({ path }) => path)]);
  const limit = LIBRARY_DOCS_PER_TURN;
  const retrieved = await retrieveLibrary({ ownerEmail, appId, theme, excludePaths, limit });
  return formatLibraryContextForContext({ ...always, retrieved, retrievedFor: 'question' });
}
