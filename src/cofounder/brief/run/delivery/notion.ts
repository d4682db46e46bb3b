/** The briefing as a page in the Notion database that the owner picked. */

import { createNotionPage } from '../../../actions/executors/slack-webhook-notion/notion.ts';
import { briefingTextOf, type Channel } from './briefing.ts';

export const syncReportToNotion: Channel = async (briefing, { credentials, config }) => {
  const { appId, appName, report } = briefing;
  const page = await createNotionPage({
    token: String(credentials.token || credentials.accessToken),
    databaseId: String(config.databaseId),
    title: `${appName}: ${report.headline}`,
    headline: report.headline,
    appId,
    // A page has no buttons to decide with.
    bodyMarkdown: briefingTextOf({ ...briefing, actions: [] }),
  });
  if (!page.success) throw new Error(page.error);
  // What the page lacks.
  if (page.detail) throw new Error(page.detail);
  return [];
};
