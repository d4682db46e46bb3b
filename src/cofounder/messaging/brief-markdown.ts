/** A briefing's markdown, cut into the pieces that its e-mails draw. */

export type BriefSection = {
  /** As written, with emoji and emphasis marks. */
  title: string;
  /** Without bullet marks, with emphasis marks. */
  items: string[];
};

export type ParsedBrief = { intro: string | null; sections: BriefSection[] };

type BriefRun = { bold: boolean; text: string };

export type SectionKind = 'todo' | 'note' | 'insight' | 'updates' | 'list';

export type BriefItem = {
  title: string | null;
  body: string;
  /** Such as "~15 min". */
  minutes: string | null;
};

const BULLET = /^(?:[•*-]|\d+\.)\s+/;
const BOLD_HEADER = /^\*\*([^*]+)\*\*(?:\s*[—–-]\s*(.*))?$/;

export function parseCofounderBriefMarkdown(markdown: string): ParsedBrief {
  const brief: ParsedBrief = { intro: null, sections: [] };
  for (const block of markdown.replaceAll('\r\n', '\n').split(/\n\s*\n/)) {
    const lines = block.split('\n').flatMap((line) => line.trim() || []);
    if (lines.length === 0) continue;
    const bullets = lines.filter((line) => BULLET.test(line));
    const texts = lines.filter((line) => !BULLET.test(line));
    if (bullets.length > 0) {
      const items = bullets.map((line) => line.replace(BULLET, ''));
      brief.sections.push(sectionOf(texts[0] ?? 'Update', items));
    } else if (brief.intro === null && brief.sections.length === 0) {
      brief.intro = texts.join(' ');
    } else {
      brief.sections.push(sectionOf(texts[0] ?? '', texts.slice(1)));
    }
  }
  return brief;
}

/** A bold header may go on with the section's first item on the same line. */
function sectionOf(header: string, items: string[]): BriefSection {
  const [, bold, lead] = BOLD_HEADER.exec(header) ?? [];
  return { title: (bold ?? header).trim(), items: lead?.trim() ? [lead.trim(), ...items] : items };
}

export function splitBriefInlineMarkdown(text: string): BriefRun[] {
  return text
    .split(/\*\*(.+?)\*\*/s)
    .map((piece, place) => ({ bold: place % 2 === 1, text: piece }))
    .filter((run) => run.text !== '');
}

export function stripBriefInlineMarkdown(text: string): string {
  return text.replace(/\*\*(.+?)\*\*/gs, '$1').replace(/\*(.+?)\*/gs, '$1');
}

const LEADING_EMOJI = /^(?:\p{Emoji_Presentation}|\p{Extended_Pictographic}|\uFE0F|\u200D|\s)+/u;

export function formatBriefSectionTitle(title: string): string {
  return stripBriefInlineMarkdown(title.replace(LEADING_EMOJI, '')).trim();
}

/** Where the layouts put the latest reviews. */
export function isReviewsAnchorBullet(item: string): boolean {
  const text = stripBriefInlineMarkdown(item);
  return /\bunanswered\b/i.test(text) && /\bapp store reviews?\b/i.test(text);
}

/** The first that matches wins. */
const SECTION_KINDS: readonly (readonly [SectionKind, RegExp])[] = [
  ['todo', /today['’]?s focus|to-?dos?\b|\bfocus\b/],
  ['note', /if i were you/],
  ['insight', /insight/],
  ['updates', /on fire|working|competitor|what changed|update/],
];

export function classifyBriefSection(title: string): SectionKind {
  const shown = formatBriefSectionTitle(title).toLowerCase();
  return SECTION_KINDS.find(([, pattern]) => pattern.test(shown))?.[0] ?? 'list';
}

const LEADING_BOLD = /^\*\*(.+?)\*\*\s*[:.—–-]?\s*/s;
const ONLY_MINUTES = /^~?\s*(\d{1,3})\s*min(?:ute)?s?$/i;

/** An estimate stands apart from its sentence; "fell to 15 minutes" is none. */
const LEAD_MINUTES_RE =
  /^[(~\s]*(?:\d{1,3}\s*[–-]\s*)?(\d{1,3})\s*[Mm]in(?:ute)?s?\b\.?\s*(?:[):—–-]+\s*|(?=\p{Lu}))/u;
const MINUTES_RE =
  /\s*(?:\([^()\d]*|[—–-]\s+~?|~)(?:\d{1,3}\s*[–-]\s*)?(\d{1,3})\s*min(?:ute)?s?\b\)?/i;

const FIRST_SENTENCE = /^.+?[.!?](?=\s|$)/s;
const MAX_TITLE_CHARS = { todo: 140, updates: 90 } as const;

/** An item's title, what follows it, and how long a to-do takes. */
export function splitBriefItem(item: string, kind: SectionKind): BriefItem {
  let text = item.trim();
  let title: string | null = null;
  let minutes: string | null = null;
  const lead = LEADING_BOLD.exec(text);
  if (lead?.[1] !== undefined) {
    const bold = lead[1].trim().replace(/[:.]$/, '');
    const estimate = kind === 'todo' ? ONLY_MINUTES.exec(bold) : null;
    if (estimate) minutes = `~${estimate[1]} min`;
    else title = bold;
    text = text.slice(lead[0].length).trim();
  }
  if (kind === 'todo' && !minutes) {
    const estimate = LEAD_MINUTES_RE.exec(text) ?? MINUTES_RE.exec(text);
    if (estimate) {
      minutes = `~${estimate[1]} min`;
      text = text
        .replace(estimate[0], '')
        .replace(/\s{2,}/g, ' ')
        .trim();
    }
  }
  if (title === null && (kind === 'todo' || kind === 'updates')) {
    const limit = MAX_TITLE_CHARS[kind];
    const sentence = FIRST_SENTENCE.exec(text)?.[0] ?? '';
    const rest = text.slice(sentence.length).trim();
    const isTodo = kind === 'todo';
    if (sentence && sentence.length <= limit && (isTodo || rest)) [title, text] = [sentence, rest];
    else if (isTodo && text && text.length <= limit) [title, text] = [text, ''];
    title = title?.replace(/\.$/, '') ?? null;
  }
  return { title: title === null ? null : stripBriefInlineMarkdown(title), body: text, minutes };
}
