import { expect, test } from 'vitest';
import { normalizeIntentText } from '#common/intent-text.ts';
import {
  isAnalyticsToolIntent,
  isCountryBreakdownIntent,
  isKeywordToolIntent,
  isPlainlyAsked,
  isReviewsToolIntent,
  isSocialAdsIntent,
  isSubscriberCountIntent,
  prefersTurkish,
  starsAskedFor,
} from './intents.ts';

test.each([
  ['How many downloads did I get yesterday?', true],
  ['revenue last week', true],
  ['And how much did we earn?', true],
  ['Can you show me my trials?', true],
  ['How many trials started on December 28?', true],
  ['Show my one-star reviews', true],
  ['How many subscribers does Tidewatch have by country?', true],
  ['Kaç indirme var, son durum', true],
  ['How many downloads did all my apps have last month?', true],
  ['Revenue since December 15', true],
  ['Downloads from December 15 to December 20', true],
  ['Downloads in November and December', true],
  ['And the month before?', true],
  ['Downloads since last week', false],
  ['Downloads before December 10', false],
  ['Downloads in the first week of December', false],
  ['Which country brings the most downloads?', false],
  ['Downloads in Germany last week', false],
  ['Was last week better than last month?', false],
  ['Downloads of version 3.2', false],
  ['What did Apple Search Ads cost this year?', true],
  ['How many downloads came from search?', false],
  ['Compare my downloads of this week and last week', false],
  ['How can I raise my revenue?', false],
  ['How do I get subscribers?', false],
  ['Write a push notification that wins back subscribers', false],
  ['Translate my latest review into English', false],
  ['How do I ask users for a rating in Swift?', false],
  ['Should I show ads in my free version?', false],
  ['Why is my churn so high and what can I do about it?', false],
  ['Why is it so low?', false],
  ['What about Germany, then?', false],
  ['Is my churn normal?', false],
  ['Wie viele Downloads hatte ich gestern?', false],
  ['¿Cuántas descargas tuve ayer?', false],
])('"%s" is answered with figures: %s', (prompt, expected) => {
  expect(isPlainlyAsked(prompt, 'Tidewatch')).toBe(expected);
});

test.each([
  ['Show my one-star reviews', 1],
  ['5 star reviews', 5],
  ['one star and two stars', null],
  ['reviews', null],
])('"%s" wants reviews with stars: %s', (prompt, stars) => {
  expect(starsAskedFor(prompt)).toBe(stars);
});

type Intent = (text: string, prompt: string) => boolean;

test.each<[Intent, string[], string[]]>([
  [isKeywordToolIntent, ['Which keywords am I following?', 'list keywords'], ['a good keyword']],
  [
    isAnalyticsToolIntent,
    ['What do the analytics say?', 'İndirme sayısı', 'page views please'],
    ['analytics'],
  ],
  [
    isSocialAdsIntent,
    ['Facebook ads spend', 'Meta reklamları', 'What did TikTok ads cost?'],
    ['metadata of my ads', 'meta'],
  ],
  [isReviewsToolIntent, ['any bad reviews?', 'Yorumlar'], ['is it generating revenue']],
  [
    isSubscriberCountIntent,
    ['How many subscribers?', 'Kaç abonem var', 'paying subs'],
    ['How many downloads?'],
  ],
  [
    isCountryBreakdownIntent,
    ['subs by country', 'country based subs', 'ülkeye göre'],
    ['a country'],
  ],
])('%o', (intent, meant, others) => {
  const matches = (prompt: string) => intent(normalizeIntentText(prompt), prompt);
  expect(meant.filter(matches)).toEqual(meant);
  expect(others.filter(matches)).toEqual([]);
});

test.each([
  ['Aboneler ne durumda', true],
  ['Sayfa başına gelir', true],
  ['Wie viele Käufe für März?', false],
  ['Any subscribers?', false],
])('"%s" is answered in Turkish: %s', (prompt, expected) => {
  expect(prefersTurkish(prompt)).toBe(expected);
});
