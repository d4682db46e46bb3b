/** Puts a finished briefing in front of its owner, on every channel that is connected. */

import { errorMessage } from '#common/error-message.ts';
import { optional } from '#server/optional.ts';
import { persistIntegrationLastError } from '../../../actions/executor-interface.ts';
import { markPatchesSurfaced } from '../../../knowledge/patches.ts';
import type { OwnerIntegration } from '../actor/integrations.ts';
import type { RunLogger } from '../run-event-log.ts';
import type { Briefing, Channel } from './briefing.ts';
import { sendByEmail } from './email.ts';
import { syncReportToNotion } from './notion.ts';
import { sendToSlack } from './slack.ts';
import { sendToTelegram } from './telegram.ts';
import { sendToWebhook } from './webhook.ts';

type ChannelEntry = {
  provider: string;
  name: string;
  send: Channel;
  /** Without this setting the owner has connected it for something else. */
  setting?: string;
};

const CHANNELS: readonly ChannelEntry[] = [
  { provider: 'telegram', name: 'Telegram', send: sendToTelegram },
  { provider: 'email', name: 'Email', send: sendByEmail },
  { provider: 'slack', name: 'Slack', send: sendToSlack },
  { provider: 'notion', name: 'Notion', send: syncReportToNotion, setting: 'databaseId' },
  { provider: 'webhook', name: 'Webhook', send: sendToWebhook },
];

/** Answers where it arrived, and in a line each what went wrong elsewhere. */
export async function deliverBriefing(
  briefing: Briefing,
  integrations: readonly OwnerIntegration[],
  logger: RunLogger,
): Promise<{ delivered: string[]; failures: string[] }> {
  const delivered: string[] = [];
  const failures: string[] = [];
  const surfaced = new Set<string>();
  for (const { provider, name, send, setting } of CHANNELS) {
    const integration = integrations.find((one) => one.provider === provider && one.enabled);
    if (!integration || (setting && !integration.config[setting])) continue;
    await logger.info(`Sending the briefing by ${name}…`, { metadata: { channel: provider } });
    let failure: string | null = null;
    try {
      for (const id of await send(briefing, integration)) surfaced.add(id);
      delivered.push(provider);
    } catch (error) {
      failure = errorMessage(error);
      failures.push(`**${name} briefing** — ${failure}`);
      await logger.errorEvent(`The briefing didn't arrive by ${name}`, failure);
    }
    await persistIntegrationLastError(briefing.ownerEmail, provider, failure);
  }
  await optional('the note of told suggestions', undefined, markPatchesSurfaced([...surfaced]));
  return { delivered, failures };
}
