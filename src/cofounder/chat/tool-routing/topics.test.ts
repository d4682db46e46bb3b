import { expect, test } from 'vitest';
import { normalizeIntentText } from '#common/intent-text.ts';
import * as topics from './topics.ts';

const { anyOf, isForeign, ...named } = topics;

test.each([
  ['What did we spend on installs last week?', ['ADS_TOPIC']],
  ['Reklam bütçesini artır', ['ADS_TOPIC']],
  ['Update the metadata', ['LOCALIZATION_TOPIC']],
  ['How are my downloads?', []],
  ["What's our MRR, and who cancelled?", ['MONEY_TOPIC']],
  ['Abonelik fiyatı ne kadar?', ['MONEY_TOPIC']],
  ['Which step of the onboarding funnel loses people?', ['ANALYTICS_TOPIC']],
  ['What does https://a.test say?', ['WEB_TOPIC']],
  ['Compare our icon with the rival’s', ['SCREENSHOT_TOPIC']],
  ['Remind me tomorrow to answer the reviews', ['ROUTINE_TOPIC']],
  ['Her sabah yorumları özetle', ['ROUTINE_TOPIC', 'REPORT_TOPIC']],
  ['Does ChatGPT recommend us?', ['AI_VISIBILITY_TOPIC']],
  ['Any new opportunities in our subreddits?', ['GROWTH_TOPIC']],
])('"%s" is about %j', (message, expected) => {
  const text = normalizeIntentText(message);
  const matching = Object.entries(named).filter(([, topic]) => topic.test(text));
  expect(matching.map(([name]) => name)).toEqual(expected);
});

test('a group can have words of its own beside a topic', () => {
  const topic = anyOf(topics.ADS_TOPIC, /\bmeta\b/, 'instagram');
  const texts = ['our campaigns', 'meta', 'instagrammers', 'metadata'];
  expect(texts.filter((text) => topic.test(text))).toEqual(texts.slice(0, 3));
});

test.each([
  ['How did the ads do?', false],
  ['Track “harbour tides”', false],
  ['Reklamlar geçen hafta nasıldı? 👍', false],
  ['Wie viel haben wir für Werbung ausgegeben?', true],
  ['¿Cuánto gastamos en anuncios?', true],
  ['Quels mots-clés montent ?', true],
  ['Quantas pessoas cancelaram?', true],
  ['先月の広告費は？', true],
])('whether "%s" is in a language without topics: %s', (message, expected) => {
  expect(isForeign(normalizeIntentText(message))).toBe(expected);
});
