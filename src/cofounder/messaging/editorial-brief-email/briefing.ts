/** One app's briefing: headline, key figures, its sections drawn by their kind, and the latest reviews. */

import { Fragment, createElement as h, type ReactNode } from 'react';
import { type BriefReview, starCount } from '../brief-email-content.ts';
import { isHiddenBriefSection } from '../brief-email-words.ts';
import type { BriefKpi } from '../brief-figures.ts';
import {
  type BriefItem,
  type BriefSection,
  classifyBriefSection,
  formatBriefSectionTitle,
  isReviewsAnchorBullet,
  parseCofounderBriefMarkdown,
  type SectionKind,
  splitBriefItem,
} from '../brief-markdown.ts';
import {
  BlendWrap,
  Block,
  Circle,
  Guttered,
  Inline,
  noEmoji,
  PageRow,
  Picture,
  SourceTag,
  Table,
  TYPE,
} from './parts.ts';
import { inferBriefSource, logoOf, PALETTE, SERIF } from './theme.ts';

export type EditorialApp = {
  appName: string;
  appIconUrl: string | null;
  cadenceLabel: string;
  headline: string;
  briefingMarkdown: string;
  kpis: readonly BriefKpi[];
  reviews: readonly BriefReview[];
};

const { text, body, muted, line, card, accent } = PALETTE;

const MAX_KPIS = 4;
const MAX_DELTA_CHARS = 36;
const MAX_REVIEWS = 5;

export function AppRows(app: EditorialApp) {
  const { intro, sections: written } = parseCofounderBriefMarkdown(app.briefingMarkdown);
  const sections = written.filter(
    ({ title, items }) => items.length > 0 && !isHiddenBriefSection(title),
  );
  const hasAnchor = sections.some(({ items }) => items.some(isReviewsAnchorBullet));
  return h(
    Fragment,
    null,
    h(
      PageRow,
      { top: 22 },
      h(
        Block,
        { style: { ...TYPE.small, color: text } },
        app.appIconUrl &&
          h(Picture, { url: app.appIconUrl, name: app.appName, size: 20, radius: 5 }),
        app.appIconUrl && '\u00a0\u00a0',
        app.appName,
        h('span', { style: { color: muted } }, ` · ${app.cadenceLabel}`),
      ),
      h(Block, { style: { ...TYPE.headline, marginTop: 10 } }, h(Inline, { brief: app.headline })),
      intro &&
        h(
          Block,
          { style: { ...TYPE.body, marginTop: 12 } },
          h(Inline, { brief: intro, strong: '#DADADA' }),
        ),
    ),
    app.kpis.length > 0 && h(PageRow, { top: 26 }, h(NumbersCard, { kpis: app.kpis })),
    sections.map((section, place) => h(SectionRows, { key: place, section })),
    hasAnchor && app.reviews.length > 0 && h(ReviewRows, { reviews: app.reviews }),
  );
}

function NumbersCard({ kpis }: { kpis: readonly BriefKpi[] }) {
  const shown = kpis.slice(0, MAX_KPIS);
  const width = `${Math.floor(100 / shown.length)}%`;
  const columns = shown.flatMap(({ label, value, delta }, place) => [
    place > 0 &&
      h('td', { key: `${label}-`, className: 'kpid', style: { width: 1, background: line } }),
    h(
      'td',
      {
        key: label,
        className: 'kpi',
        valign: 'top',
        style: { width, padding: `0 10px 0 ${place > 0 ? 14 : 0}px` },
      },
      h(
        BlendWrap,
        null,
        h(
          'div',
          { className: 'numv', style: { ...TYPE.heading, fontSize: 26, lineHeight: 1.15 } },
          value,
        ),
        h('div', { style: { ...TYPE.small, paddingTop: 8, color: body } }, label),
        delta && delta.length <= MAX_DELTA_CHARS && h('div', { style: TYPE.small }, delta),
      ),
    ),
  ]);
  const surface = { background: card, borderRadius: 14 };
  return h(
    Table,
    { style: { width: '100%', ...surface } },
    h(
      'tr',
      null,
      h(
        'td',
        { className: 'kpis', style: { padding: '20px 22px' } },
        h(Table, { style: { width: '100%' } }, h('tr', null, columns)),
      ),
    ),
  );
}

/** A note after a dash or in parentheses stands apart from the label. */
export function cleanSectionTitle(title: string): { label: string; note: string | null } {
  const shown = noEmoji(formatBriefSectionTitle(title)).replace(/[:.]$/, '');
  const [, label, bracketed, dashed] = /^(.+?)\s*(?:\(([^()]+)\)|\s[—–-]\s(.+))$/.exec(shown) ?? [];
  return { label: label ?? shown, note: bracketed ?? dashed ?? null };
}

export function SectionHeading({ top, title }: { top: number; title: string }) {
  const { label, note } = cleanSectionTitle(title);
  return h(
    PageRow,
    { top },
    h(
      Block,
      { style: TYPE.heading },
      label,
      note && h('span', { style: { ...TYPE.small, fontWeight: 400 } }, `\u00a0\u00a0${note}`),
    ),
  );
}

function SectionRows({ section: { title, items } }: { section: BriefSection }) {
  const kind = classifyBriefSection(title);
  const split = items.map((item) => ({ item, ...splitBriefItem(item, kind) }));
  const [only] = split;
  if (kind === 'insight' && split.length === 1 && only && !only.title) {
    return h(
      Fragment,
      null,
      h(SectionHeading, { top: 48, title }),
      h(PageRow, { top: 14 }, h(Quote, null, h(Inline, { brief: only.body, strong: accent }))),
    );
  }
  return h(
    Fragment,
    null,
    h(SectionHeading, { top: 46, title }),
    split.map((one, place) =>
      h(PageRow, { key: place, top: place === 0 ? 16 : 22 }, drawItem(one, kind, place)),
    ),
    kind === 'note' &&
      h(
        PageRow,
        { top: 12 },
        h(
          Block,
          { style: { ...TYPE.body, fontFamily: SERIF, fontSize: 16, fontStyle: 'italic' } },
          '— your co-founder',
        ),
      ),
  );
}

const Quote = ({ children }: { children?: ReactNode }) =>
  h(
    Table,
    { style: { width: '100%' } },
    h(
      'tr',
      null,
      h('td', { style: { width: 2, background: accent } }),
      h(
        'td',
        { style: { paddingLeft: 18 } },
        h(Block, { style: { ...TYPE.heading, fontWeight: 400, lineHeight: 1.45 } }, children),
      ),
    ),
  );

type ShownItem = BriefItem & { item: string };

function drawItem(shown: ShownItem, kind: SectionKind, place: number): ReactNode {
  const source = inferBriefSource(shown.item);
  const words = h(ItemText, { ...shown, isTodo: kind === 'todo' });
  switch (kind) {
    case 'todo':
      return h(Guttered, { gutter: h(Circle) }, words);
    case 'updates':
      return h(
        Guttered,
        {
          gutter: h(
            Block,
            { style: { ...TYPE.small, color: accent } },
            String(place + 1).padStart(2, '0'),
          ),
        },
        h(ItemText, { ...shown, isTagged: true }),
      );
    case 'note':
      return words;
    default:
      return h(
        Guttered,
        { gutter: source ? h(Picture, { ...logoOf(source), size: 14 }) : '\u00a0' },
        words,
      );
  }
}

type ItemProps = ShownItem & { isTodo?: boolean; isTagged?: boolean };

function ItemText({ item, title, body: rest, minutes, isTodo, isTagged }: ItemProps) {
  const source = isTodo || isTagged ? inferBriefSource(item) : null;
  const isStrong = !title;
  return h(
    Fragment,
    null,
    title &&
      h(
        Block,
        { style: TYPE.title },
        noEmoji(title),
        isTagged && source && '\u00a0\u00a0',
        isTagged && source && h(SourceTag, { source, size: 14 }),
      ),
    isTodo &&
      (minutes || source) &&
      h(
        Block,
        { style: { ...TYPE.small, paddingTop: 4 } },
        minutes && `${minutes}${source ? ' · ' : ''}`,
        source && h(SourceTag, { source, size: 12 }),
      ),
    rest &&
      h(
        Block,
        { style: { ...TYPE.body, ...(isStrong ? { color: text } : { paddingTop: 6 }) } },
        h(Inline, { brief: rest }),
      ),
  );
}

function ReviewRows({ reviews }: { reviews: readonly BriefReview[] }) {
  return h(
    Fragment,
    null,
    h(SectionHeading, { top: 46, title: 'Latest reviews' }),
    reviews.slice(0, MAX_REVIEWS).map((review, place) => {
      const stars = starCount(review.rating);
      const { reviewer, territory, date, replied } = review;
      const meta = [reviewer, territory, date, replied ? 'replied' : 'not replied'];
      return h(
        PageRow,
        { key: place, top: place === 0 ? 16 : 20 },
        h(
          Block,
          { style: TYPE.title },
          h('span', { style: { color: accent } }, '★'.repeat(stars)),
          h('span', { style: { color: '#3A3A3A' } }, '★'.repeat(5 - stars)),
          `\u00a0 ${noEmoji(review.title)}`,
        ),
        review.excerpt &&
          h(
            Block,
            { style: { ...TYPE.body, paddingTop: 4 } },
            h(Inline, { brief: review.excerpt }),
          ),
        h(Block, { style: { ...TYPE.small, paddingTop: 4 } }, meta.filter(Boolean).join(' · ')),
      );
    }),
  );
}
