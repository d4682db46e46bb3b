/** The light layout of a briefing's e-mail, like the product's other mails. */

import { createElement, Fragment, type ReactNode } from 'react';
import { clipText } from '#common/short-text.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import {
  EmailLayout,
  Link,
  NEWSLETTER_STYLES,
  NewsletterButton,
  NewsletterInlineLink,
  NewsletterParagraph,
  NewsletterSectionTitle,
  renderEmail,
  Section,
  Text,
} from '#server/email/layout.ts';
import {
  type BriefReview,
  changeOf,
  DECIDE_NOTE,
  formatStars,
  MAX_EMAIL_APPROVALS,
  type PendingApproval,
  WHOLE_BRIEFING_NOTE,
} from './brief-email-content.ts';
import {
  type BriefEmailProps,
  buildCofounderBriefPreview,
  callToActionLabel,
  connectionHints,
  DAILY_BRIEFING,
  isHiddenBriefSection,
  MAX_DESCRIPTION_CHARS,
  moreWaiting,
  RECEIVING_REASON,
  REPLY_HINT,
  supportHint,
  titleOf,
} from './brief-email-words.ts';
import type { BriefKpi } from './brief-figures.ts';
import {
  type BriefSection,
  formatBriefSectionTitle,
  isReviewsAnchorBullet,
  parseCofounderBriefMarkdown,
  splitBriefInlineMarkdown,
} from './brief-markdown.ts';

const h = createElement;
const { text, muted, border, fontFamily } = NEWSLETTER_STYLES;

const GOOD = '#15803d';
const BAD = '#b91c1c';
const TONE_COLORS = { positive: GOOD, negative: BAD, neutral: muted } as const;

const base = { margin: 0, fontFamily, fontSize: 14, lineHeight: 1.5, color: text } as const;
const small = { ...base, fontSize: 12, color: muted } as const;

export const renderClassic = async (props: BriefEmailProps): Promise<string> =>
  (await renderEmail(h(CofounderBriefEmail, props))).html;

function CofounderBriefEmail(props: BriefEmailProps) {
  const { pendingApprovals, repliesReachCofounder = false } = props;
  const { dashboardUrl = EMAIL_BRAND.cofounderUrl } = props;
  return h(
    EmailLayout,
    {
      title: titleOf(props),
      preview: buildCofounderBriefPreview(props),
      closing: h(
        Fragment,
        null,
        h(AgenticDisclaimer),
        h(ReceivingFooterNote, { repliesReachCofounder }),
      ),
    },
    h(AppBriefBlock, props),
    pendingApprovals.length > 0 && h(PendingApprovalsBlock, { pendingApprovals }),
    dashboardUrl
      ? h(NewsletterButton, { href: dashboardUrl, label: callToActionLabel(props) })
      : h(NewsletterParagraph, null, WHOLE_BRIEFING_NOTE),
    h(IntegrationsNote, props),
  );
}

function AppBriefBlock(props: BriefEmailProps) {
  const { appName, headline, briefingMarkdown, kpis, reviews } = props;
  const { cadenceLabel = DAILY_BRIEFING, periodLabel } = props;
  const { intro, sections } = parseCofounderBriefMarkdown(briefingMarkdown);
  const eyebrow = [cadenceLabel, appName, periodLabel].filter(Boolean).join(' · ');
  return h(
    Fragment,
    null,
    h(Text, { style: { ...small, marginBottom: 8 } }, eyebrow),
    h(
      Text,
      { style: { ...base, fontSize: 22, fontWeight: 600, lineHeight: 1.3, marginBottom: 12 } },
      headline,
    ),
    intro && h(NewsletterParagraph, null, inlineBrief(intro)),
    kpis.length > 0 && h(KpiGrid, { kpis }),
    h(SummarySections, {
      sections: sections.filter(({ title }) => !isHiddenBriefSection(title)),
      reviews,
    }),
  );
}

/** With its bold runs. */
const inlineBrief = (brief: string): ReactNode =>
  splitBriefInlineMarkdown(brief).map((run, place) =>
    h(run.bold ? 'strong' : Fragment, { key: place }, run.text),
  );

type TableProps = { children?: ReactNode; marginBottom?: number };

function Table({ children, marginBottom = 12 }: TableProps) {
  const layout = { width: '100%', cellPadding: 0, cellSpacing: 0, border: 0 };
  return h(
    'table',
    { ...layout, role: 'presentation', style: { width: '100%', marginBottom } },
    h('tbody', null, children),
  );
}

function KpiGrid({ kpis }: { kpis: readonly BriefKpi[] }) {
  const rows = kpis.filter((_, place) => place % 2 === 0);
  const cell = { width: '50%', padding: '12px 0', borderTop: `1px solid ${border}` };
  return h(
    Table,
    { marginBottom: 8 },
    rows.map((first, row) =>
      h(
        'tr',
        { key: first.label },
        [first, kpis[2 * row + 1]].map((kpi, place) =>
          h(
            'td',
            { key: place, style: cell, valign: 'top' },
            kpi && h(Text, { style: small }, kpi.label),
            kpi && h(Text, { style: { ...base, fontSize: 20, fontWeight: 600 } }, kpi.value),
            kpi?.delta && h(Text, { style: { ...small, color: TONE_COLORS[kpi.tone] } }, kpi.delta),
          ),
        ),
      ),
    ),
  );
}

type SummaryProps = { sections: readonly BriefSection[]; reviews: readonly BriefReview[] };

function SummarySections({ sections, reviews }: SummaryProps) {
  const anchor = sections.flatMap(({ items }) => items).find(isReviewsAnchorBullet);
  return sections.map(({ title, items }, section) =>
    h(
      Fragment,
      { key: section },
      h(NewsletterSectionTitle, null, formatBriefSectionTitle(title)),
      items.map((item, place) =>
        h(
          Fragment,
          { key: place },
          h(BulletRow, null, inlineBrief(item)),
          item === anchor && reviews.length > 0 && h(ReviewsTable, { reviews }),
        ),
      ),
    ),
  );
}

function BulletRow({ children }: { children?: ReactNode }) {
  return h(
    Table,
    { marginBottom: 8 },
    h(
      'tr',
      null,
      h('td', { style: { ...base, width: 16, color: muted }, valign: 'top' }, '•'),
      h('td', { style: base }, children),
    ),
  );
}

function ReviewsTable({ reviews }: { reviews: readonly BriefReview[] }) {
  const cell = { padding: '8px 8px 8px 0', borderTop: `1px solid ${border}` };
  const header = { ...small, padding: '8px 8px 8px 0', textAlign: 'left' } as const;
  return h(
    Table,
    null,
    h(
      'tr',
      null,
      ['Rating', 'Review', 'Reply'].map((label) => h('th', { key: label, style: header }, label)),
    ),
    reviews.map((review, place) =>
      h(
        'tr',
        { key: place },
        h(
          'td',
          { style: { ...small, ...cell, whiteSpace: 'nowrap' }, valign: 'top' },
          formatStars(review.rating),
        ),
        h(
          'td',
          { style: cell, valign: 'top' },
          h(Text, { style: { ...base, fontWeight: 700 } }, review.title),
          h(Text, { style: base }, review.excerpt),
          h(Text, { style: small }, `${review.reviewer} · ${review.territory} · ${review.date}`),
        ),
        h(
          'td',
          { style: { ...small, ...cell, color: review.replied ? GOOD : BAD }, valign: 'top' },
          review.replyStatus,
        ),
      ),
    ),
  );
}

type ApprovalsProps = { pendingApprovals: readonly PendingApproval[] };

function PendingApprovalsBlock({ pendingApprovals }: ApprovalsProps) {
  const more = pendingApprovals.length - MAX_EMAIL_APPROVALS;
  return h(
    Fragment,
    null,
    h(NewsletterSectionTitle, null, 'Needs your decision'),
    pendingApprovals.slice(0, MAX_EMAIL_APPROVALS).map((approval, place) => {
      const { title, description, approveUrl, rejectUrl } = approval;
      const change = changeOf(approval);
      return h(
        Section,
        { key: place, style: { marginBottom: 16 } },
        h(Text, { style: { ...base, fontWeight: 600 } }, title),
        description && h(Text, { style: base }, clipText(description, MAX_DESCRIPTION_CHARS)),
        change && h(Text, { style: { ...base, whiteSpace: 'pre-wrap' } }, change),
        approveUrl && rejectUrl
          ? h(
              Text,
              { style: base },
              h(NewsletterInlineLink, { href: approveUrl }, approval.approveLabel ?? 'Approve'),
              '\u00a0\u00a0',
              h(NewsletterInlineLink, { href: rejectUrl }, approval.rejectLabel ?? 'Reject'),
            )
          : h(Text, { style: small }, DECIDE_NOTE),
      );
    }),
    more > 0 && h(NewsletterParagraph, null, moreWaiting(more)),
  );
}

function IntegrationsNote(props: BriefEmailProps) {
  const hints = connectionHints(props);
  if (hints.length === 0) return null;
  const link = (name: string) =>
    h(NewsletterInlineLink, { key: name, href: EMAIL_BRAND.cofounderIntegrationsUrl }, name);
  return h(
    Text,
    { style: { ...small, marginBottom: 24 } },
    hints.flatMap(({ before, names, after }) => [
      before,
      ...names.flatMap((name, place) => (place === 0 ? link(name) : [' or ', link(name)])),
      `${after} `,
    ]),
  );
}

function AgenticDisclaimer() {
  const box = { border: `1px solid ${border}`, borderRadius: 8, padding: '12px 16px' };
  return h(
    Table,
    { marginBottom: 16 },
    h(
      'tr',
      null,
      h(
        'td',
        { style: { ...small, ...box } },
        h('strong', { style: { color: text } }, 'Automated briefing.'),
        " This email was generated by Orvanta's Launchmate agent. It is not a personal message from a human teammate — metrics, priorities, and suggested actions are AI-assisted and may need your judgment before you act.",
      ),
    ),
  );
}

function ReceivingFooterNote({ repliesReachCofounder }: { repliesReachCofounder: boolean }) {
  const { productUrl, supportEmail } = EMAIL_BRAND;
  const [before, after] = RECEIVING_REASON.split('Orvanta');
  const style = { color: muted, textDecoration: 'underline' };
  return h(
    Text,
    { style: { ...small, marginBottom: 24 } },
    before,
    productUrl ? h(Link, { href: productUrl, style }, 'Orvanta') : 'Orvanta',
    after,
    repliesReachCofounder && ` ${REPLY_HINT}.`,
    supportEmail && ` ${supportHint(repliesReachCofounder)}`,
    supportEmail && h(Link, { href: `mailto:${supportEmail}`, style }, supportEmail),
    supportEmail && '.',
  );
}
