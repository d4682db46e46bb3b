/** How well an app's store listing is made for search, as the hosted service judges it. */

import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  pickNumber,
  trimmedText,
} from '#common/loose-values.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import type { AppInStore } from './keyword-movers.ts';

export type AsoBrief = {
  appId: string;
  country: string;
  summary: {
    asoScore: number;
    gradeLabel: string;
    appTitle: string;
    totalTrackedKeywords: number;
    top10Keywords: number;
    bestKeyword: string | null;
  };
  prioritizedActions: {
    priority: 'high' | 'medium' | 'low';
    category: string;
    action: string;
    impact: string;
  }[];
  opportunitiesTop: {
    keyword: string;
    volume: number;
    difficulty: number;
    currentRank: number | null;
    opportunityScore: number;
  }[];
  storefrontReadiness: { score: number; issues: unknown[] } | null;
};

const MAX_AUDIT_ACTIONS = 8;

/** Null when the service can't tell. */
export async function getAsoBrief({
  ownerEmail,
  appId,
  country,
}: AppInStore): Promise<AsoBrief | null> {
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  if (platform === 'google') {
    const path = `/aso/audit/${encodeURIComponent(storeAppId)}`;
    const audit = await orvantaApiFetch(path, ownerEmail, { query: { platform, country } });
    return briefOfAudit(fieldsOf(audit), { appId: storeAppId, country });
  }
  const path = `/aso/brief/${encodeURIComponent(appId)}`;
  const reply = asRecord(await orvantaApiFetch(path, ownerEmail, { query: { country } }));
  return reply && briefOf(reply);
}

function briefOf(reply: LooseRecord): AsoBrief {
  const readiness = fieldsOf(reply.storefrontReadiness);
  return {
    appId: textOf(reply.appId),
    country: textOf(reply.country),
    summary: {
      asoScore: pickNumber([reply], ['asoScore']),
      gradeLabel: textOf(reply.gradeLabel),
      appTitle: textOf(reply.appTitle),
      totalTrackedKeywords: pickNumber([reply], ['totalTrackedKeywords', 'trackedKeywords']),
      top10Keywords: pickNumber([reply], ['top10Keywords', 'top10Count']),
      bestKeyword: bestKeywordOf(reply.bestKeyword),
    },
    prioritizedActions: asArray(reply.prioritizedActions)
      .map(fieldsOf)
      .map((entry) => ({
        priority: priorityOf(entry.priority),
        category: textOf(entry.category ?? entry.source ?? 'aso'),
        action: textOf(entry.action ?? entry.title),
        impact: textOf(entry.impact ?? entry.detail),
      }))
      .filter(({ action }) => action),
    opportunitiesTop: asArray(reply.opportunitiesTop)
      .map(fieldsOf)
      .map((entry) => ({
        keyword: textOf(entry.keyword),
        volume: pickNumber([entry], ['volume', 'volumeScore']),
        difficulty: pickNumber([entry], ['difficulty']),
        currentRank: typeof entry.currentRank === 'number' ? entry.currentRank : null,
        opportunityScore: pickNumber([entry], ['opportunityScore']),
      })),
    storefrontReadiness:
      typeof readiness.score === 'number'
        ? { score: readiness.score, issues: asArray(readiness.issues) }
        : null,
  };
}

/** Null for an answer that is no audit. */
function briefOfAudit(
  audit: LooseRecord,
  place: Pick<AsoBrief, 'appId' | 'country'>,
): AsoBrief | null {
  const [app, keywords] = [asRecord(audit.app), asRecord(audit.keywords)];
  if (!app || !keywords || !Array.isArray(audit.recommendations)) return null;
  return {
    ...place,
    summary: {
      asoScore: pickNumber([audit], ['asoScore']),
      gradeLabel: textOf(audit.gradeLabel),
      appTitle: textOf(app.title),
      totalTrackedKeywords: pickNumber([keywords], ['tracked']),
      top10Keywords: pickNumber([keywords], ['top10Count']),
      bestKeyword: trimmedText(fieldsOf(keywords.bestKeyword).keyword),
    },
    prioritizedActions: audit.recommendations
      .slice(0, MAX_AUDIT_ACTIONS)
      .map(fieldsOf)
      .map(({ priority, category, suggestion, issue }) => ({
        priority: priorityOf(priority),
        category: textOf(category),
        action: textOf(suggestion),
        impact: textOf(issue),
      })),
    opportunitiesTop: [],
    storefrontReadiness: null,
  };
}

const textOf = (value: unknown): string => (value === null ? '' : String(value ?? ''));

const priorityOf = (value: unknown): 'high' | 'medium' | 'low' =>
  value === 'high' || value === 'low' ? value : 'medium';

/** A text, or a record with its rank. */
function bestKeywordOf(value: unknown): string | null {
  if (typeof value === 'string') return value;
  const { keyword, rank } = fieldsOf(value);
  if (typeof keyword !== 'string') return null;
  return typeof rank === 'number' ? `${keyword} (#${rank})` : keyword;
}
