/** Sends a briefing to its owner by e-mail, and keeps what came of it with the integration. */

import { normalizeEmail } from '#common/email.ts';
import { clipText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import { type EmailMessage, isSent } from '#server/email/message.ts';
import { sendEmail } from '#server/email/sending.ts';
import { optional } from '#server/optional.ts';
import {
  loadReviewsForBriefEmail,
  type PendingApproval,
  PORTFOLIO,
} from './brief-email-content.ts';
import { buildCofounderBriefText } from './brief-email-text.ts';
import {
  type BriefEmailProps,
  type Connectable,
  DAILY_BRIEFING,
  titleOf,
} from './brief-email-words.ts';
import { type BriefReport, kpisFromReport } from './brief-figures.ts';

type BriefingDelivery = {
  ownerEmail: string;
  /** `portfolio` for the weekly briefing about all apps. */
  appId: string;
  appName: string;
  headline: string;
  briefingMarkdown: string;
  /** Which kind of message it is. */
  cadenceLabel?: string;
  dashboardUrl?: string;
  periodLabel?: string | null;
  report?: BriefReport | null;
  agentMode?: 'read' | 'write';
  pendingApprovals?: readonly PendingApproval[];
};

type BriefingDeliveryResult = { ok: true; messageId: string | null } | { ok: false; error: string };

const MAX_SUBJECT_CHARS = 120;

const log = createLogger('email-briefing');

export async function deliverCofounderBriefingEmail(
  delivery: BriefingDelivery,
): Promise<BriefingDeliveryResult> {
  const toEmail = normalizeEmail(delivery.ownerEmail);
  const briefingMarkdown = delivery.briefingMarkdown.trim();
  if (!toEmail.includes('@')) return { ok: false, error: 'Invalid owner email' };
  if (!briefingMarkdown) return { ok: false, error: 'Empty briefing body' };
  const message = await buildCofounderBriefEmail({
    ...delivery,
    briefingMarkdown,
    toEmail,
    cadenceLabel:
      delivery.cadenceLabel ?? (delivery.appId === PORTFOLIO ? 'Weekly portfolio' : DAILY_BRIEFING),
    layout: 'editorial',
  });
  const result = await sendEmail(message);
  const error = isSent(result) ? null : result.error || (result.ok ? NOBODY : 'Email send failed');
  if (error) log.error(`deliver failed: ${error}`);
  await recordDelivery(toEmail, error);
  return error ? { ok: false, error } : { ok: true, messageId: result.id ?? null };
}

const NOBODY =
  'Nobody got the e-mail: no mail service is connected, or none may write to this address.';

async function recordDelivery(ownerEmail: string, error: string | null): Promise<void> {
  const change = supabase
    .from('cofounder_integrations')
    .update({ last_error: error, last_used_at: new Date().toISOString() })
    .eq('owner_email', ownerEmail)
    .eq('provider', 'email');
  await optional('the state of the e-mail integration', null, change);
}

export type BriefEmailInput = Omit<BriefingDelivery, 'ownerEmail'> & {
  toEmail: string;
  layout: 'editorial' | 'classic';
};

export async function buildCofounderBriefEmail(input: BriefEmailInput): Promise<EmailMessage> {
  const { toEmail, appId, report, layout, agentMode = 'read', pendingApprovals = [] } = input;
  const { fromAddress, fromName, inboundAddress, contactAddress, isClassic } = config.briefEmail;
  const props: BriefEmailProps = {
    ...input,
    dashboardUrl: input.dashboardUrl ?? EMAIL_BRAND.cofounderUrl,
    kpis: report ? kpisFromReport(report) : [],
    reviews: await loadReviewsForBriefEmail(appId),
    agentMode,
    hasPendingActions: report ? Boolean(report.proposedExternalActions?.length) : undefined,
    pendingApprovals,
    repliesReachCofounder: Boolean(inboundAddress),
    unconnected: await optional('what could be connected', [], findUnconnected(toEmail)),
  };
  const isEditorial = layout === 'editorial' && !isClassic;
  // What draws mails takes long to load, and briefings come by other ways too.
  const html = await (isEditorial
    ? import('./editorial-brief-email/render.ts').then(({ renderEditorial }) =>
        renderEditorial({ toEmail, appId: appId || PORTFOLIO }, props),
      )
    : import('./classic-brief-email.ts').then(({ renderClassic }) => renderClassic(props)));
  const replyTo = inboundAddress
    ? { address: inboundAddress, name: fromName }
    : contactAddress && { address: contactAddress, name: 'Orvanta' };
  const { productUrl } = EMAIL_BRAND;
  return {
    from: { address: fromAddress, name: fromName },
    to: { address: toEmail },
    ...(replyTo && { replyTo }),
    subject: clipText(titleOf(props), MAX_SUBJECT_CHARS),
    html,
    text: buildCofounderBriefText(props),
    headers: {
      'Auto-Submitted': 'auto-generated',
      'X-Orvanta-Agent': 'cofounder-briefing',
      ...(productUrl && { 'List-ID': `<cofounder-briefings.${new URL(productUrl).hostname}>` }),
    },
  };
}

const CONNECTABLE = { telegram: 'Telegram', slack: 'Slack', github: 'GitHub' } as const;

async function findUnconnected(ownerEmail: string): Promise<Connectable[]> {
  const { data } = await supabase
    .from('cofounder_integrations')
    .select('provider')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .eq('enabled', true);
  const connected = data.map(({ provider }) => provider);
  return Object.entries(CONNECTABLE).flatMap(([provider, name]) =>
    connected.includes(provider) ? [] : name,
  );
}

/** Empty where no web page shows briefings. */
export function cofounderDashboardUrlForApp(appId: string | null): string {
  const { cofounderUrl } = EMAIL_BRAND;
  if (!cofounderUrl || !appId || appId === PORTFOLIO) return cofounderUrl;
  return `${cofounderUrl}?app=${encodeURIComponent(appId)}`;
}

export function cofounderReportUrl(reportId: string): string {
  const { cofounderUrl } = EMAIL_BRAND;
  return cofounderUrl && `${cofounderUrl}/reports/${encodeURIComponent(reportId)}`;
}
