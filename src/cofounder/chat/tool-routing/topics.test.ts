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
  ['Wie viele aktive Nutzer haben wir?', ['ANALYTICS_TOPIC']],
  ['Quantas sessões tivemos ontem?', ['ANALYTICS_TOPIC']],
  ['Combien d’utilisateurs actifs hier ?', ['ANALYTICS_TOPIC']],
  ['昨日のアクティブユーザーは？', ['ANALYTICS_TOPIC']],
  ['What does https://a.test say?', ['WEB_TOPIC']],
  ['Compare our icon with the rival’s', ['SCREENSHOT_TOPIC']],
  ['Remind me tomorrow to answer the reviews', ['ROUTINE_TOPIC']],
  ['Her sabah yorumları özetle', ['ROUTINE_TOPIC', 'REPORT_TOPIC']],
  ['Does ChatGPT recommend us?', ['AI_VISIBILITY_TOPIC']],
  ['Empfehlen uns KI-Assistenten?', ['AI_VISIBILITY_TOPIC']],
  ['¿Nos recomiendan los asistentes de IA?', ['AI_VISIBILITY_TOPIC']],
  ['Les assistants d’IA parlent de nous ?', ['AI_VISIBILITY_TOPIC']],
  ['AI検索で勧められていますか？', ['KEYWORD_TOPIC', 'AI_VISIBILITY_TOPIC']],
  ['Any new opportunities in our subreddits?', ['GROWTH_TOPIC']],
  ['Wie laufen meine Apps?', []],
  ['Wie viel geben wir für Anzeigen aus?', ['ADS_TOPIC']],
  ['Wer hat sein Abo gekündigt?', ['MONEY_TOPIC']],
  ['Übersetze den Untertitel', ['LOCALIZATION_TOPIC']],
  ['¿Cuánto gastamos en anuncios?', ['ADS_TOPIC']],
  ['¿Qué dice la prensa?', ['WEB_TOPIC']],
  ['Recuérdame mañana las reseñas', ['ROUTINE_TOPIC']],
  ['Quels mots-clés montent ?', ['KEYWORD_TOPIC']],
  ['Combien d’abonnés avons-nous perdus ?', ['MONEY_TOPIC']],
  [
    'Compare nos captures d’écran à celles des concurrents',
    ['SCREENSHOT_TOPIC', 'COMPETITOR_TOPIC'],
  ],
  ['Qual é a nossa receita?', ['MONEY_TOPIC']],
  ['先月の広告はどうでしたか？', ['ADS_TOPIC']],
  ['売上を毎週教えて', ['MONEY_TOPIC', 'ROUTINE_TOPIC']],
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
  ['Wie viel haben wir für Werbung ausgegeben?', false],
  ['Quantas pessoas cancelaram?', false],
  ['先月の広告費は？', false],
  ['Quanto abbiamo speso in pubblicità?', true],
  ['Hoeveel hebben we verdiend?', true],
  ['Сколько мы потратили на рекламу?', true],
  ['上个月的广告费用是多少？', true],
])('whether "%s" is in a language without topics: %s', (message, expected) => {
  expect(isForeign(normalizeIntentText(message))).toBe(expected);
});
