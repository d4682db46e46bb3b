/** The briefing as data, for the owner's own web endpoint. */

import { trimmedText } from '#common/loose-values.ts';
import { deliverReportToWebhook } from '../../../actions/executors/slack-webhook-notion/webhook.ts';
import type { Channel } from './briefing.ts';

export const sendToWebhook: Channel = async (briefing, { credentials, config }) => {
  const { ownerEmail, appId, reportId, report } = briefing;
  const sent = await deliverReportToWebhook({
    url: String(credentials.url),
    // Earlier versions kept it with the settings.
    secret: trimmedText(credentials.secret) ?? trimmedText(config.secret),
    ownerEmail,
    appId,
    reportId,
    report,
  });
  if (!sent.success) throw new Error(sent.error);
  return [];
};
