/** Tells the owner of a new app how good its store page is. */

import { createElement, type ReactNode } from 'react';
import type { AsoAudit, AsoRecommendation } from '#common/aso-audit.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import {
  EmailLayout,
  NEWSLETTER_STYLES,
  NewsletterBulletItem,
  NewsletterButton,
  NewsletterParagraph,
  NewsletterSectionTitle,
  renderEmail,
  Section,
  Text,
} from '#server/email/layout.ts';
import type { EmailMessage } from '#server/email/message.ts';
import type { KeywordOpportunity } from './keyword-opportunities.ts';

type AuditReady = Pick<AsoAudit, 'asoScore' | 'gradeLabel'> & {
  toEmail: string;
  appName: string;
  topRecommendations: readonly Pick<AsoRecommendation, 'priority' | 'issue' | 'suggestion'>[];
  topOpportunities: readonly Pick<KeywordOpportunity, 'keyword' | 'opportunityScore'>[];
  dashboardUrl?: string;
};

type Body = Omit<AuditReady, 'toEmail'>;

const PRIORITY_LABEL = { high: 'High', medium: 'Medium', low: 'Low' } as const;

/** Where no page leads there, words do. */
const IN_THE_APPLICATION = 'The full audit is in Orvanta Desktop under App Intelligence.';

export async function buildAsoAuditReadyEmail({
  toEmail,
  ...given
}: AuditReady): Promise<EmailMessage> {
  const body = { dashboardUrl: EMAIL_BRAND.dashboardUrl, ...given };
  const { supportEmail, name } = EMAIL_BRAND;
  const { html } = await renderEmail(createElement(AsoAuditReadyEmail, body));
  return {
    to: { address: toEmail },
    ...(supportEmail && { replyTo: { address: supportEmail, name } }),
    subject: `Your ASO audit for ${body.appName} is ready — ${body.asoScore}/100`,
    html,
    text: buildAsoAuditReadyText(body),
    headers: { 'Auto-Submitted': 'auto-generated' },
  };
}

const { muted, border, fontFamily } = NEWSLETTER_STYLES;

const small = { margin: 0, fontFamily, fontSize: 12, lineHeight: 1.5, color: muted } as const;
const label = { ...small, textTransform: 'uppercase' } as const;
const scoreBox = {
  margin: '12px 0',
  padding: 20,
  border: `1px solid ${border}`,
  borderRadius: 8,
  textAlign: 'center',
} as const;
const score = { margin: 0, fontFamily, fontSize: 32, fontWeight: 700, lineHeight: 1.2 } as const;

function AsoAuditReadyEmail(body: Body) {
  const { appName, asoScore, gradeLabel, topRecommendations, topOpportunities } = body;
  const paragraph = (children: ReactNode) => createElement(NewsletterParagraph, null, children);
  const title = (children: ReactNode) => createElement(NewsletterSectionTitle, null, children);
  const bullets = (items: readonly { lead: string; rest: string }[]) =>
    items.map(({ lead, rest }) => createElement(NewsletterBulletItem, { key: rest, lead, rest }));
  return createElement(
    EmailLayout,
    {
      title: `Your ASO audit for ${appName} is ready`,
      preview: `Your ASO audit for ${appName} is ready — score ${asoScore}/100 (${gradeLabel}).`,
      closing: createElement(
        Text,
        { style: { ...small, marginBottom: 24 } },
        `We ran this automatically after you added ${appName}. Open the dashboard to see the full breakdown, keyword ranks, and competitor gaps.`,
      ),
    },
    createElement(Text, { style: label }, `ASO Audit · ${appName}`),
    title('Your ASO audit is ready'),
    createElement(
      Section,
      { style: scoreBox },
      createElement(Text, { style: score }, `${asoScore}/100`),
      createElement(Text, { style: label }, gradeLabel),
    ),
    topRecommendations.length === 0 &&
      paragraph('No blocking issues found — your store listing is in solid shape.'),
    topRecommendations.length > 0 && title('Top things to fix'),
    bullets(
      topRecommendations.map(({ priority, issue, suggestion }) => ({
        lead: `[${PRIORITY_LABEL[priority]}] `,
        rest: `${issue} — ${suggestion}`,
      })),
    ),
    topOpportunities.length > 0 && title('Keyword opportunities'),
    bullets(topOpportunities.map((one) => ({ lead: '• ', rest: opportunityText(one) }))),
    body.dashboardUrl
      ? createElement(NewsletterButton, { href: body.dashboardUrl, label: 'Open full audit' })
      : paragraph(IN_THE_APPLICATION),
  );
}

const opportunityText = ({ keyword, opportunityScore }: Body['topOpportunities'][number]) =>
  `${keyword} (opportunity ${opportunityScore})`;

export function buildAsoAuditReadyText(body: Body): string {
  const { appName, asoScore, gradeLabel, topRecommendations, topOpportunities } = body;
  const list = (heading: string, items: readonly string[]) =>
    items.length > 0 && [heading, ...items.map((item) => `  • ${item}`)].join('\n');
  return [
    'Hi,',
    `Your ASO audit for ${appName} is ready.`,
    `  Score: ${asoScore}/100 (${gradeLabel})`,
    list(
      'Top things to fix:',
      topRecommendations.map(
        ({ priority, issue, suggestion }) =>
          `[${PRIORITY_LABEL[priority]}] ${issue} — ${suggestion}`,
      ),
    ),
    list('Keyword opportunities:', topOpportunities.map(opportunityText)),
    body.dashboardUrl ? `Open the full audit: ${body.dashboardUrl}` : IN_THE_APPLICATION,
  ]
    .filter(Boolean)
    .join('\n\n');
}
