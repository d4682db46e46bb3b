/** The owner's apps in a conversation: which one a message means, and what the model is told of them. */

import { normalizeIntentText } from '#common/intent-text.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';

export type PortfolioApp = {
  appId: string;
  appName: string | null;
  developerName: string | null;
  isLive: boolean;
  /** A product in both stores is listed twice, under one name. */
  isOnGooglePlay?: boolean;
  /** The place in the list that the owner sees, from 1. */
  listIndex: number;
};

export type AppResolution = {
  appId: string;
  appName: string | null;
  /** The message named the app. */
  matchedFromQuestion: boolean;
  apps: PortfolioApp[];
};

/** The least score at which a message counts as naming an app: one longer word of its name. */
const NAMED_SCORE = 25;

/** How much of a name must follow its number in the list. */
const NAME_START_CHARS = 12;

/** Oldest first; none for an owner who isn't known. */
export async function listUserAppsForOwner(ownerEmail: string): Promise<PortfolioApp[]> {
  const apps = await loadOwnerApps(ownerEmail);
  return apps.map((app, index) => ({
    appId: app.app_id,
    appName: app.app_name,
    developerName: app.developer_name,
    isLive: Boolean(app.is_live),
    isOnGooglePlay: parseStorePlatform(app.platform) === 'google',
    listIndex: index + 1,
  }));
}

/** How clearly a message means the app. */
export function scoreAppMatch(question: string, app: PortfolioApp): number {
  const asked = normalizeIntentText(question);
  const name = normalizeIntentText(app.appName ?? '');
  const nameWords = name.split(' ').filter(Boolean);
  const longWords = nameWords.filter((word) => word.length > 2);
  const askedWords = new Set(asked.split(' '));
  const foundWords = longWords.filter((word) => askedWords.has(word));
  const isWholeName = longWords.length > 0 && foundWords.length === longWords.length;
  const containedWords = nameWords.filter((word) => word.length >= 4 && asked.includes(word));
  return (
    (namesListItem(question, app.listIndex) ? 50 : 0) +
    (name && namesNumberedApp(asked, app.listIndex, name) ? 80 : 0) +
    (name && asked.includes(name) ? 100 : 0) +
    (isWholeName ? 70 : 20 * foundWords.length) +
    25 * containedWords.length +
    (asked.includes(app.appId.toLowerCase()) ? 120 : 0)
  );
}

/** "2." or "2)"; the 2 of "2.5 stars" is none. */
function namesListItem(question: string, listIndex: number): boolean {
  return new RegExp(`(?:^|[\\s,.])${listIndex}\\s*[.):-](?!\\d)`).test(question);
}

function namesNumberedApp(asked: string, listIndex: number, name: string): boolean {
  const start = name.slice(0, NAME_START_CHARS);
  return [`${listIndex} ${start}`, `${listIndex}${start}`].some((text) =>
    ` ${asked}`.includes(` ${text}`),
  );
}

export async function resolveAppFromQuestion(
  ownerEmail: string,
  question: string,
  fallbackAppId: string,
): Promise<AppResolution> {
  const apps = await listUserAppsForOwner(ownerEmail);
  const scored = apps.map((app) => ({ app, score: scoreAppMatch(question, app) }));
  const [best, ...others] = scored.sort((one, other) => other.score - one.score);
  // "Market" means none of several apps that are called so; a product's two builds have one name.
  const isClear = others.every(
    ({ app, score }) => score !== best?.score || app.appName === best.app.appName,
  );
  if (best && best.score >= NAMED_SCORE && isClear) {
    const { appId, appName } = best.app;
    return { appId, appName, matchedFromQuestion: true, apps };
  }
  const appName = apps.find(({ appId }) => appId === fallbackAppId)?.appName ?? null;
  return { appId: fallbackAppId, appName, matchedFromQuestion: false, apps };
}

/** The owner's apps as a section of the prompt, numbered as the owner sees them. */
export function formatAppsContextForAsk(
  apps: readonly PortfolioApp[],
  activeAppId: string,
  mode: 'active' | 'portfolio' = 'active',
): string {
  if (apps.length === 0) return '';
  const lines = apps.map(({ appId, appName, isLive, isOnGooglePlay }, index) => {
    const isActive = mode === 'active' && appId === activeAppId;
    const state = `${isOnGooglePlay ? 'on Google Play, ' : ''}${isLive ? 'live' : 'not live'}`;
    return `  ${index + 1}. ${appName || 'Unnamed'} (app_id: ${appId}, ${state})${isActive ? ' ← ACTIVE CONTEXT' : ''}`;
  });
  const rule =
    mode === 'portfolio'
      ? `This question is about the whole portfolio: every app of the list is in scope. Keep to one app only when the owner names it or its number in the list. Call the tools with the app_id of the app that you mean; never reuse the competitors of another app. When a tool needs one app_id and none is meant, it is ${activeAppId}.`
      : `ACTIVE app_id for this turn: ${activeAppId}.\nWhen the owner names another app or its number in the list, call the tools with that app's app_id, and never reuse the competitors of a different app.`;
  return `\n\n## Your My Apps portfolio\n${lines.join('\n')}\n${rule}`;
}
