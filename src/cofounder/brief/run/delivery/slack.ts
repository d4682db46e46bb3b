/** The briefing in a few lines in Slack, and in its thread each action that waits. */

import { getActionTitle, proposedTextOf } from '#common/action-types.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { buildsOf } from '#server/product-groups.ts';
import {
  buildApprovalBlocks,
  buildSummaryBlocks,
  formatReportForSlack,
  postToThread,
} from '../../../actions/executors/slack-webhook-notion/slack.ts';
import { signedActionDecisionUrls } from '../../../messaging/decision-links-and-slack.ts';
import type { OwnerIntegration } from '../actor/integrations.ts';
import { getTodaySlackThread } from '../task/run-rows.ts';
import { getActionDescription } from './action-description.ts';
import type { Channel } from './briefing.ts';

const log = createLogger('actor');

export const sendToSlack: Channel = async (briefing, integration) => {
  const { ownerEmail, appId, appName, runId, report, actions } = briefing;
  const channelId = await resolveSlackChannelId(ownerEmail, integration);
  if (!channelId) throw new Error('No channel is chosen yet.');
  const builds = buildsOf(await loadOwnerApps(ownerEmail), appId);
  const appIds = [appId, ...builds.map((build) => build.app_id)];
  const thread = await getTodaySlackThread(ownerEmail, appIds);
  const post = async (threadTs: string | null, text: string, blocks: LooseRecord[]) => {
    const botToken = String(integration.credentials.botToken);
    const posted = await postToThread({ botToken, channelId, threadTs, text, blocks });
    if (!posted.success) throw new Error(posted.error);
    return posted.ts ?? null;
  };

  const headline = `${appName}: ${report.headline}`;
  const posted = await post(
    thread,
    headline,
    buildSummaryBlocks(headline, formatReportForSlack(report)),
  );
  const threadTs = thread ?? posted;
  await supabase.from('cofounder_runs').update({ slack_thread_ts: threadTs }).eq('id', runId);
  for (const { id, action } of actions) {
    const title = getActionTitle(action);
    const links = signedActionDecisionUrls({ actionId: id, ownerEmail });
    const blocks = buildApprovalBlocks({
      actionId: id,
      actionType: action.type,
      title,
      description: getActionDescription(action),
      text: proposedTextOf(action),
      approveUrl: links?.approveUrl ?? null,
      rejectUrl: links?.rejectUrl ?? null,
    });
    // It waits in the application as well.
    await post(threadTs, `Action pending approval: ${title}`, blocks).catch((error: unknown) =>
      log.warn('slack approval not delivered', error),
    );
  }
  return [];
};

/** Without one in the settings it is where the owner last talked with the bot, from then on. */
export async function resolveSlackChannelId(
  ownerEmail: string,
  { config, credentials }: OwnerIntegration,
): Promise<string | null> {
  const chosen =
    trimmedText(config.channelId) ??
    trimmedText(config.defaultChannel) ??
    trimmedText(credentials.channelId);
  if (chosen) return chosen;
  const { data } = await supabase
    .from('cofounder_slack_threads')
    .select('channel_id')
    .eq('owner_email', ownerEmail)
    .order('last_seen_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!data) return null;
  await supabase
    .from('cofounder_integrations')
    .update({ config: { ...config, defaultChannel: data.channel_id } })
    .eq('owner_email', ownerEmail)
    .eq('provider', 'slack');
  return data.channel_id;
}
