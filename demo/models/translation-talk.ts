/** What a good model makes of store texts in another language: the app keeps its name. */

import type { Answer, Conversation } from './conversation.ts';

/** By language; in any other the texts stay as they are. */
const PRAISE: Readonly<Record<string, string>> = {
  de: 'Einfach, schnell und privat',
  es: 'Sencilla, rápida y privada',
  fr: 'Simple, rapide et privée',
  it: 'Semplice, veloce e privata',
  ja: 'シンプルで速く、プライベート',
  ko: '간단하고 빠르고 안전하게',
  nl: 'Eenvoudig, snel en privé',
  pt: 'Simples, rápido e privado',
  tr: 'Basit, hızlı ve özel',
};

const FIELDS = {
  title: 'Title',
  subtitle: 'Subtitle',
  keywords: 'Keywords (comma-separated)',
  promotional_text: 'Promotional text',
  description: 'Description',
  whats_new: "What's New",
};

export function translationTalk({ question }: Conversation): Answer | undefined {
  const locale = /^Translate .+ into the locale "(.+?)"/m.exec(question)?.[1];
  if (!locale) return undefined;
  const lines = question.split('\n');
  const source = Object.entries(FIELDS).map(([field, label]) => {
    const line = lines.find((one) => one.startsWith(`${label}: `));
    return [field, line?.slice(label.length + 2) ?? null] as const;
  });
  const praise = PRAISE[locale.split('-')[0] ?? ''];
  const name = source[0]?.[1];
  const translated = source.map(([field, text]) => {
    if (!text || !praise || field === 'title' || field === 'keywords') return [field, text];
    return [field, field === 'description' && name ? `${name}: ${praise}.` : praise];
  });
  return { text: JSON.stringify(Object.fromEntries(translated)) };
}
