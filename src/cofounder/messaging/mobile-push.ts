/**
 * Notices on the owner's phones, where the product's mobile application has signed in. One that can't be
 * sent is logged: nothing waits for it.
 */

import { inChunks } from '#common/chunks.ts';
import { errorMessage } from '#common/error-message.ts';
import { asArray, asRecord, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { clipText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { requestJson } from '#node/request.ts';
import { supabase } from '#server/database/client.ts';
import { runsJobsInProcess } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';

const log = createLogger('mobile-push');

const MAX_BATCH = 100;
const MAX_TITLE_CHARS = 60;
const MAX_BODY_CHARS = 170;

/** The owner can switch each off. */
const CATEGORIES = {
  sale: 'push_sale',
  new_subscription: 'push_new_subscription',
  refund: 'push_refund',
  churn: 'push_churn',
  cofounder_action: 'push_cofounder_actions',
  cofounder_alert: 'push_cofounder_alerts',
  briefing: 'push_briefing',
  review: 'push_reviews',
} as const;

type PushMessage = {
  title: string;
  body: string;
  /** A path of the mobile application. */
  url?: string;
  data?: LooseRecord;
};

type PushResult = { sent: number; invalidated: number; failed: number };

export function pushBriefingReady({
  ownerEmail,
  reportId,
  appName,
  headline,
}: {
  ownerEmail: string;
  reportId: string;
  appName: string;
  headline: string;
}): Promise<PushResult | null> {
  return sendCategorizedPush(ownerEmail, 'briefing', {
    title: `Your ${appName} briefing is ready`,
    body: headline || "Open Orvanta to read today's briefing.",
    url: `/cofounder/reports/${encodeURIComponent(reportId)}`,
    data: { type: 'cofounder_briefing', reportId },
  });
}

export const pushBriefingsReady = (ownerEmail: string, count: number, headline: string) =>
  sendCategorizedPush(ownerEmail, 'briefing', {
    title: `Your ${count} briefings are ready`,
    body: headline,
    url: '/cofounder/reports',
    data: { type: 'cofounder_briefing' },
  });

export async function pushActionsAwaitingApproval({
  ownerEmail,
  appName,
  actions,
}: {
  ownerEmail: string;
  appName: string;
  actions: readonly { id: string; title: string }[];
}): Promise<PushResult | null> {
  const [first, ...others] = actions;
  if (!first) return null;
  const type = 'cofounder_action';
  const message =
    others.length === 0
      ? {
          title: `Approval needed · ${appName}`,
          url: `/cofounder-action/${encodeURIComponent(first.id)}`,
          data: { type, actionId: first.id },
        }
      : {
          title: `${actions.length} actions need your approval · ${appName}`,
          url: '/cofounder/actions',
          data: { type, actionIds: actions.map(({ id }) => id) },
        };
  const body = actions.map(({ title }) => title).join(' · ');
  return sendCategorizedPush(ownerEmail, type, { ...message, body });
}

/** Null for what the owner doesn't want to hear of, and when nothing could be sent. */
export async function sendCategorizedPush(
  ownerEmail: string,
  category: keyof typeof CATEGORIES,
  { title, body, url, data }: PushMessage,
): Promise<PushResult | null> {
  const wanted = isWanted(ownerEmail, category);
  if (!(await optional('the choice of notices', true, wanted))) return null;
  // What a co-founder on the owner's computer has written can't be opened on a phone.
  const link = runsJobsInProcess() ? {} : { url };
  const message = {
    title: clipText(title, MAX_TITLE_CHARS),
    body: clipText(body, MAX_BODY_CHARS),
    data: { ...data, category, ...link },
  };
  return optional('a notice on the phone', null, sendPushToUser(ownerEmail, message));
}

async function isWanted(ownerEmail: string, category: keyof typeof CATEGORIES): Promise<boolean> {
  const { data } = await supabase
    .from('user_notification_prefs')
    .select()
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data?.[CATEGORIES[category]] !== false;
}

async function sendPushToUser(ownerEmail: string, message: PushMessage): Promise<PushResult> {
  const { data: devices } = await supabase
    .from('device_push_tokens')
    .select('expo_push_token')
    .eq('owner_email', ownerEmail)
    .is('last_invalidated_at', null);
  const tokens = devices.map((device) => device.expo_push_token);
  const result = { sent: 0, invalidated: 0, failed: 0 };
  for (const batch of inChunks(tokens, MAX_BATCH)) {
    const tickets = await sendBatch(batch, message);
    for (const [place, token] of batch.entries()) {
      result[await outcomeOf(ownerEmail, token, fieldsOf(tickets[place]))] += 1;
    }
  }
  return result;
}

/** Its tickets come in the order of the tokens; none when the service can't be reached. */
async function sendBatch(tokens: readonly string[], message: PushMessage): Promise<unknown[]> {
  const messages = tokens.map((to) => ({ to, ...message, sound: 'default', priority: 'high' }));
  const request = { method: 'POST', body: messages };
  try {
    const { data } = await requestJson('expo', '/--/api/v2/push/send', request);
    return asRecord(data) ? [data] : asArray(data);
  } catch (error) {
    log.warn(errorMessage(error));
    return [];
  }
}

async function outcomeOf(
  ownerEmail: string,
  token: string,
  { status, message, details }: LooseRecord,
): Promise<keyof PushResult> {
  if (status === 'ok') return 'sent';
  const reason = fieldsOf(details).error;
  if (reason !== 'DeviceNotRegistered') {
    if (message) log.warn(String(message));
    return 'failed';
  }
  await supabase
    .from('device_push_tokens')
    .update({ last_invalidated_at: new Date().toISOString(), invalidation_reason: reason })
    .eq('owner_email', ownerEmail)
    .eq('expo_push_token', token);
  return 'invalidated';
}
