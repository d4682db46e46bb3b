/** The whole page: masthead, the app's briefing, decisions and footer. */

import { Fragment, createElement as h, type ReactNode } from 'react';
import { clipText } from '#common/short-text.ts';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import { Head, Html, Preview } from '#server/email/layout.ts';
import {
  changeOf,
  type DataSourceLine,
  DECIDE_NOTE,
  MAX_EMAIL_APPROVALS,
  type PendingApproval,
  WHOLE_BRIEFING_NOTE,
} from '../brief-email-content.ts';
import {
  type Connectable,
  MAX_DESCRIPTION_CHARS,
  moreWaiting,
  RECEIVING_REASON,
  REPLY_HINT,
  supportHint,
} from '../brief-email-words.ts';
import { AppRows, type EditorialApp, SectionHeading } from './briefing.ts';
import { Block, noEmoji, PageRow, Picture, PillButton, Table, TYPE } from './parts.ts';
import { EDITORIAL_CSS, GLYPHS, logoOf, ORVANTA_MARK, PALETTE, SANS, WIDTH } from './theme.ts';

const { background, text, muted } = PALETTE;

export type EditorialHero = {
  /** Null shows the title as text. */
  url: string | null;
  title?: string;
  weekday: string;
  dateLabel: string;
  timeLabel: string;
  /** Of the painting. */
  credit: string;
};

type EditorialEmailProps = {
  title: string;
  preview: string;
  hero: EditorialHero;
  apps: readonly EditorialApp[];
  approvals: readonly PendingApproval[];
  sources: readonly DataSourceLine[];
  /** `href` is empty where no web page shows the briefing. */
  cta: { href: string; label: string };
  repliesReachCofounder: boolean;
  unconnected: readonly Connectable[];
};

export function CofounderEditorialEmail(props: EditorialEmailProps) {
  const { title, preview, hero, apps, approvals } = props;
  return h(
    EditorialShell,
    { title, preview },
    h(PaintingHero, hero),
    apps.map((app) => h(AppRows, { key: app.appName, ...app })),
    approvals.length > 0 && h(ApprovalRows, { approvals }),
    h(BriefFooter, props),
  );
}

type ShellProps = { title: string; preview: string; children?: ReactNode };

function EditorialShell({ title, preview, children }: ShellProps) {
  const page = { margin: 0, padding: 0, backgroundColor: background, fontFamily: SANS };
  return h(
    Html,
    { lang: 'en' },
    h(
      Head,
      null,
      h('title', null, title),
      h('meta', { httpEquiv: 'X-UA-Compatible', content: 'IE=edge' }),
      h('meta', { name: 'color-scheme', content: 'dark' }),
      h('meta', { name: 'supported-color-schemes', content: 'dark' }),
      h('style', null, EDITORIAL_CSS),
    ),
    h(
      'body',
      { className: 'body', style: page },
      h(Preview, null, preview),
      h(
        Table,
        { style: { width: '100%', backgroundColor: background } },
        h(
          'tr',
          null,
          h(
            'td',
            { align: 'center', style: { padding: '20px 0 48px' } },
            h(Table, { className: 'container', style: { width: WIDTH } }, children),
          ),
        ),
      ),
    ),
  );
}

function PaintingHero({ url, title, weekday, dateLabel, timeLabel, credit }: EditorialHero) {
  const shown = title ?? `The ${weekday} Brief`;
  const picture = { display: 'block', width: '100%', height: 'auto', border: 0 };
  return h(
    Fragment,
    null,
    h(
      'tr',
      null,
      h(
        'td',
        null,
        url
          ? h('img', {
              src: url,
              width: WIDTH,
              alt: credit ? `${shown}, over ${credit}` : shown,
              style: picture,
            })
          : h(
              Block,
              {
                style: {
                  ...TYPE.headline,
                  padding: '28px 0 18px',
                  fontSize: 40,
                  lineHeight: 1.15,
                  fontStyle: 'italic',
                  textAlign: 'center',
                },
              },
              shown,
            ),
      ),
    ),
    h(
      PageRow,
      { top: 10 },
      h(
        Table,
        { style: { width: '100%' } },
        h(
          'tr',
          null,
          h('td', null, h(Block, { style: TYPE.small }, `${dateLabel} · ${timeLabel}`)),
          h(
            'td',
            { align: 'right' },
            h(
              Block,
              { style: TYPE.small },
              'Your co-founder',
              ORVANTA_MARK && '\u00a0\u00a0',
              h(Picture, { url: ORVANTA_MARK, name: 'Orvanta', size: 18 }),
            ),
          ),
        ),
      ),
    ),
  );
}

function ApprovalRows({ approvals }: { approvals: readonly PendingApproval[] }) {
  const more = approvals.length - MAX_EMAIL_APPROVALS;
  return h(
    Fragment,
    null,
    h(SectionHeading, { top: 52, title: 'Needs your decision' }),
    approvals.slice(0, MAX_EMAIL_APPROVALS).map((approval, place) => {
      const { title, description, approveUrl, rejectUrl } = approval;
      const change = changeOf(approval);
      return h(
        PageRow,
        { key: place, top: 18 },
        h(Block, { style: TYPE.title }, noEmoji(title)),
        description &&
          h(
            Block,
            { style: { ...TYPE.body, paddingTop: 4 } },
            clipText(noEmoji(description), MAX_DESCRIPTION_CHARS),
          ),
        change &&
          h(Block, { style: { ...TYPE.body, paddingTop: 8, whiteSpace: 'pre-wrap' } }, change),
        approveUrl && rejectUrl
          ? h(
              Block,
              { style: { paddingTop: 12 } },
              h(PillButton, { href: approveUrl, label: approval.approveLabel ?? 'Approve' }),
              '\u00a0\u00a0',
              h(PillButton, {
                href: rejectUrl,
                label: approval.rejectLabel ?? 'Reject',
                isQuiet: true,
              }),
            )
          : h(Block, { style: { ...TYPE.small, paddingTop: 4 } }, DECIDE_NOTE),
      );
    }),
    more > 0 && h(PageRow, { top: 14 }, h(Block, { style: TYPE.small }, moreWaiting(more))),
  );
}

const link = { color: text, textDecoration: 'underline' };
const quietLink = { color: muted, textDecoration: 'underline' };

function BriefFooter(props: EditorialEmailProps) {
  const { sources, cta, repliesReachCofounder, unconnected } = props;
  const { supportEmail } = EMAIL_BRAND;
  const fine = (top: number) => ({ ...TYPE.small, fontSize: 12, paddingTop: top });
  return h(
    'tr',
    null,
    h(
      'td',
      { align: 'center', className: 'edge', style: { paddingTop: 64 } },
      h(
        Block,
        { style: { ...TYPE.heading, color: muted } },
        'Written by your ',
        h('span', { style: { color: text } }, 'Orvanta'),
        ' co-founder.',
      ),
      sources.length > 0 &&
        h(
          Table,
          { style: { margin: '22px auto 0' } },
          sources.map((source) => h(SourceRow, { key: source.source, ...source })),
        ),
      h(
        Block,
        { style: { ...TYPE.small, paddingTop: 26 } },
        cta.href ? h('a', { href: cta.href, style: link }, cta.label) : WHOLE_BRIEFING_NOTE,
        repliesReachCofounder && `\u00a0\u00a0·\u00a0\u00a0${REPLY_HINT}`,
      ),
      h(
        Block,
        { style: fine(18) },
        "Automated briefing. This email was generated by Orvanta's Launchmate agent. It is not a personal message from a human teammate: metrics, priorities and suggested actions are AI-assisted and may need your judgment before you act.",
      ),
      h(
        Block,
        { style: fine(8) },
        RECEIVING_REASON,
        supportEmail && ` ${supportHint(repliesReachCofounder)}`,
        supportEmail && h('a', { href: `mailto:${supportEmail}`, style: quietLink }, supportEmail),
        supportEmail && '.',
      ),
      h(Channels, { unconnected, style: fine(8) }),
    ),
  );
}

function SourceRow({ source, name, state, text: status, linkLabel, linkUrl }: DataSourceLine) {
  const logo = logoOf(source);
  return h(
    'tr',
    null,
    h(
      'td',
      { style: { padding: '3px 0' } },
      h(
        Block,
        { style: TYPE.small },
        h(Picture, { ...logo, size: 14 }),
        logo.url && '\u00a0\u00a0',
        h('span', { style: { color: text } }, name),
        ` · ${GLYPHS[state]} ${status}`,
        linkUrl && ' · ',
        linkUrl && h('a', { href: linkUrl, style: link }, `${linkLabel ?? 'Fix'}\u00a0→`),
      ),
    ),
  );
}

const CHOICE = new Intl.ListFormat('en-GB', { type: 'disjunction' });

/** Without pages to link to, the words still say where the channels are. */
function Channels({ unconnected, style }: { unconnected: readonly Connectable[]; style: object }) {
  const { cofounderIntegrationsUrl, alertsUrl } = EMAIL_BRAND;
  const isHinting = unconnected.length > 0;
  if (!isHinting && !alertsUrl) return null;
  const name = 'Integrations';
  return h(
    Block,
    { style },
    isHinting && `Prefer another channel? Connect ${CHOICE.format(unconnected)} in `,
    isHinting &&
      (cofounderIntegrationsUrl
        ? h('a', { href: cofounderIntegrationsUrl, style: quietLink }, name)
        : name),
    isHinting && alertsUrl && ' · ',
    alertsUrl && h('a', { href: alertsUrl, style: quietLink }, 'Manage notifications'),
  );
}
