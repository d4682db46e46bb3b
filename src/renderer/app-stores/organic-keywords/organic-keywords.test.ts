import { expect, test } from 'vitest';
import type { UserApp } from '#renderer/data/user-apps.ts';
import type { KeywordRanking, TrackedKeyword } from '../keyword-store.ts';
import {
  chosenRows,
  type FindFilter,
  type FindKeywordRow,
  type FindSort,
} from './find-keywords.tsx';
import { detailFromRanking, detailFromTracked } from './keyword-detail.tsx';

const row = (keyword: string, values: Partial<FindKeywordRow> = {}): FindKeywordRow => ({
  keyword,
  isTracked: false,
  volume: null,
  difficulty: null,
  opportunity: null,
  rank: null,
  competitorRank: null,
  ...values,
});

const ROWS = [
  row('moon'),
  row('tide', { volume: 60, difficulty: 70, opportunity: 12, rank: 3 }),
  row('tide map', { volume: 20, difficulty: 20, opportunity: 31, competitorRank: 4 }),
  row('wind', { volume: 60, difficulty: 50, opportunity: 12, rank: 9, isTracked: true }),
];

test.each<[string, FindFilter, FindSort, string[]]>([
  ['', 'all', 'opportunity', ['tide map', 'tide', 'wind', 'moon']],
  ['', 'all', 'difficulty', ['tide map', 'wind', 'tide', 'moon']],
  [' TIDE', 'all', 'rank', ['tide', 'tide map']],
  ['', 'ranking', 'volume', ['tide', 'wind']],
  ['', 'missing', 'rank', ['tide map']],
  ['', 'untracked', 'rank', ['tide', 'moon', 'tide map']],
])('"%s" among %s by %s', (query, filter, sort, expected) => {
  expect(chosenRows(ROWS, { query, filter, sort }).map(({ keyword }) => keyword)).toEqual(expected);
});

const app = { id: 'ios', platform: 'ios', app_id: 7, app_name: 'Tidewatch' } as UserApp;
const ranking = { keyword: 'tide', country: 'us', user_app_id: 'ios' } as KeywordRanking;
const tracked = (user_app_id: string | null) =>
  ({ keyword: 'Tide', country: 'US', user_app_id }) as TrackedKeyword;

test('a keyword’s detail finds what is known of it under any writing', () => {
  const [other, ofNone] = [tracked('android'), tracked(null)];
  expect(detailFromRanking(ranking, app, [other, ofNone])).toMatchObject({
    trendsAppId: '7',
    tracked: ofNone,
  });
  expect(detailFromRanking(ranking, app, [other]).tracked).toBeNull();
  expect(detailFromTracked(tracked('ios'), app, [ranking]).ranking).toBe(ranking);
  expect(detailFromTracked(other, app, [ranking]).ranking).toBeNull();
});
