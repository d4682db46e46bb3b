import { expect, test } from 'vitest';
import type { AsoScores } from '#common/aso-audit.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import {
  detectKeywordStuffing,
  generateRecommendations,
  scoreDescription,
  scoreGoogleShortDescription,
  scoreGoogleTitleQuality,
  scoreKeywordCoverage,
  scoreRating,
  scoreReviews,
  scoreSubtitle,
  scoreTitleQuality,
  scoreUpdateFrequency,
  scoreVisualAssets,
} from './aso-scores.ts';

const words = (count: number) => Array.from({ length: count }, (_, place) => `w${place}`).join(' ');

test.each([
  [scoreTitleQuality('Sleep Sounds: Noises'), 100],
  [scoreTitleQuality('N'.repeat(30)), 65],
  [scoreTitleQuality('N'.repeat(31)), 45],
  [scoreGoogleTitleQuality('sound 101'), 45],
  [scoreSubtitle('Sleep – Sounds'), 70],
  [scoreGoogleShortDescription(''), 15],
  [scoreDescription(words(500)), 65],
  [scoreDescription(words(501)), 60],
  [scoreDescription(`${words(98)}\n\n - One!`), 75],
  [scoreRating(4), 75],
  [scoreRating(3.99), 55],
  [scoreRating(0), 0],
  [scoreReviews(0), 5],
  [scoreKeywordCoverage(20, 2, 4), 62],
  [scoreVisualAssets(7), 75],
  [scoreUpdateFrequency('2026-01-01', Date.parse('2026-01-31')), 100],
  [scoreUpdateFrequency('2026-01-01', Date.parse('2026-02-01')), 80],
  [scoreUpdateFrequency('2027-01-01', Date.parse('2026-02-01')), 100],
  [scoreUpdateFrequency('soon'), 20],
])('score %#: %i is %i', (score, expected) => expect(score).toBe(expected));

test.each([
  [`${words(18)} the the`, true],
  [`${words(17)} the the`, false],
  [`${words(38)} the the`, false],
])('%s: stuffed %s', (text, isStuffed) => expect(detectKeywordStuffing(text)).toBe(isStuffed));

test('what helps most is said first, and nothing of what the store keeps to itself', () => {
  const listing = { title: 'T', description: '', rating: 3.2, reviews: 40, keywords: 0 };
  const scores = new Proxy({} as AsoScores, { get: () => 10 });
  const advice = (platform: StorePlatform, languages: number | null) =>
    generateRecommendations(platform, scores, { ...listing, screenshots: 2, languages });
  const said = (languages: number | null) =>
    advice('apple', languages).map(({ category }) => category);
  const all = ['Title', 'Description', 'Rating', 'Keywords', 'Reviews', 'Screenshots'];
  expect(said(1)).toEqual([...all, 'Update Frequency', 'Localization']);
  expect(said(null)).toEqual([...all, 'Update Frequency']);
  const early = { ...listing, keywords: null, screenshots: 2, languages: null };
  const asFound = generateRecommendations('apple', scores, early);
  expect(asFound.map(({ category }) => category)).not.toContain('Keywords');
  const onPlay = advice('google', null).map(({ suggestion }) => suggestion);
  expect(onPlay.join()).not.toMatch(/Apple|iPad|Update keyword field/);
});
