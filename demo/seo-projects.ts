/** The website of the company's first app has been watched for two months. */

import { addDays, isoDaysAgo } from '#common/days.ts';
import type { SeoKeywordMetrics } from '#common/seo.ts';
import type { Company } from './company.ts';
import { figuresOf, resultPage, searchesAround, websiteOf, websitesOf } from './web-rankings.ts';

export type UserApp = { id: string; store_app_id: string };

const WATCHED_DAYS = 60;
const CHECKED_EVERY_DAYS = 4;
const KEYWORDS = 30;
const UNITED_STATES = 2840;

/** Runs in the instance's own process, which knows where its files lie. */
export async function fillSeoProjects(
  company: Company,
  userApps: readonly UserApp[],
): Promise<void> {
  const [app] = company.apps;
  if (!app) return;
  const { createProject } = await import('../src/main/seo/store/projects.ts');
  const { addKeywords } = await import('../src/main/seo/store/keywords.ts');
  const { saveKeywordMetrics } = await import('../src/main/seo/store/keyword-metrics.ts');
  const { recordRankCheck } = await import('../src/main/seo/store/rank-checks.ts');
  const { collectAiOverview, extractProjectPositions, toOrganicItems } = await import(
    '../src/main/seo/search-results.ts'
  );
  const { discoverCompetitors } = await import('../src/main/seo/competitors.ts');
  const { seoDb } = await import('../src/main/seo/database.ts');

  const project = createProject(company.ownerEmail, {
    name: app.name,
    websiteUrl: `https://${websiteOf(app)}`,
    appStoreUrl: `https://apps.apple.com/us/app/id${app.appleId}`,
    appId: app.appleId,
    userAppId: userApps.find(({ store_app_id }) => store_app_id === app.appleId)?.id ?? null,
    productDescription: `${app.name}: ${app.subtitle}.`,
  });
  const phrases = [app.name, ...searchesAround(app.category)].slice(0, KEYWORDS);
  const { keywords } = addKeywords(project, { keywords: phrases });
  saveKeywordMetrics(keywords.flatMap(({ keyword }) => metricsOf(keyword) ?? []));

  const websites = websitesOf(company);
  const lastDay = isoDaysAgo(1);
  for (let back = WATCHED_DAYS; back >= 0; back -= CHECKED_EVERY_DAYS) {
    const day = addDays(lastDay, -back);
    for (const keyword of keywords) {
      const items = resultPage(company, websites, keyword.keyword, day);
      const organic = toOrganicItems(items);
      const aiOverview = collectAiOverview(items);
      recordRankCheck({
        keyword,
        ...extractProjectPositions({ organic, aiOverview }, project),
        aiOverviewPresent: aiOverview.present,
        aiOverviewCitedDomains: aiOverview.citedDomains,
        topResults: organic,
        totalResults: 4_120_000,
        provider: 'dataforseo',
        snapshotId: null,
        checkSource: 'scheduled',
        checkedAt: `${day}T07:12:00.000Z`,
      });
    }
  }
  await discoverCompetitors(project);
  seoDb().exec(
    `UPDATE seo_projects SET last_scanned_at = '${lastDay}T07:14:00.000Z',
       round_began_at = '${lastDay}T07:11:00.000Z',
       last_manual_scan_at = '${addDays(lastDay, -WATCHED_DAYS)}T07:12:00.000Z'`,
  );
}

function metricsOf(keyword: string): SeoKeywordMetrics | null {
  const figures = figuresOf(keyword, UNITED_STATES);
  if (!figures) return null;
  const { intent: searchIntent, ...others } = figures;
  const market = { country: 'us', languageCode: 'en', provider: 'dataforseo' };
  const refreshedAt = new Date().toISOString();
  return { keyword, ...market, ...others, searchIntent, refreshedAt };
}
