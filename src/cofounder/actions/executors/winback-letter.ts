/** The e-mail that brings the owner a campaign to win customers back. */

import { Markdown } from '@react-email/components';
import { Fragment, createElement as h } from 'react';
import type { ActionOf } from '#common/action-schemas.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import {
  EmailLayout,
  NEWSLETTER_STYLES,
  NewsletterButton,
  NewsletterParagraph,
  NewsletterSectionTitle,
  renderEmail,
  Section,
} from '#server/email/layout.ts';
import type { EmailMessage } from '#server/email/message.ts';

type Winback = ActionOf<'lifecycle_campaign'>;

export async function buildWinbackBriefEmail(
  toEmail: string,
  appName: string,
  campaign: Winback,
): Promise<EmailMessage> {
  const { segment, subjectLine, bodyMarkdown } = campaign;
  const { cofounderUrl, supportEmail, name } = EMAIL_BRAND;
  const subject = `Win-back play ready: ${segment}`;
  const facts = factsOf(campaign);
  const draft = { children: withoutHtml(bodyMarkdown), markdownContainerStyles: draftText };
  const body = h(
    EmailLayout,
    { title: subject },
    h(
      NewsletterParagraph,
      null,
      "Here's a ready-to-run win-back campaign for ",
      h('strong', null, appName),
      '.',
    ),
    h(
      Section,
      { style: box },
      facts.map(([label, value]) =>
        h(NewsletterParagraph, { key: label }, h('strong', null, `${label}: `), value),
      ),
    ),
    h(NewsletterSectionTitle, null, 'Draft message you can send'),
    h(
      Section,
      { style: { ...box, backgroundColor: '#fafafa' } },
      h(NewsletterParagraph, null, h('strong', null, 'Subject: '), subjectLine),
      h(Markdown, draft),
    ),
    h(Fragment, null, h('br')),
    h(NewsletterButton, { href: cofounderUrl, label: 'Open the co-founder' }),
  );
  const text = [
    `Win-back play for ${appName}`,
    '',
    ...facts.map(([label, value]) => `${label}: ${value}`),
    '',
    '── Draft message you can send ──',
    `Subject: ${subjectLine}`,
    '',
    bodyMarkdown,
    ...(cofounderUrl ? ['', `Open the co-founder: ${cofounderUrl}`] : []),
  ].join('\n');
  return {
    to: { address: toEmail },
    ...(supportEmail && { replyTo: { address: supportEmail, name } }),
    subject,
    html: (await renderEmail(body)).html,
    text,
    headers: { 'Auto-Submitted': 'auto-generated' },
  };
}

const factsOf = ({ segment, rationale, suggestedAction, estimatedImpact }: Winback) =>
  [
    ['Segment', segment],
    ['Why now', rationale],
    ['Suggested lever', suggestedAction],
    ...(estimatedImpact ? [['Estimated impact', estimatedImpact] as const] : []),
  ] as const;

const { border, fontFamily, text: colour } = NEWSLETTER_STYLES;

const box = { border: `1px solid ${border}`, borderRadius: 8, padding: '12px 16px 0' };

const draftText = { fontFamily, fontSize: 14, lineHeight: 1.5, color: colour };

/** A model's text brings no tags and no pictures into the owner's inbox. */
const withoutHtml = (markdown: string) => markdown.replaceAll('<', '&lt;').replaceAll('![', '[');
