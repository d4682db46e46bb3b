import { expect, test } from 'vitest';
import { withoutWrongDownloads } from './weekly-downloads.ts';

const data = `- App Store downloads 7d: 31,008 | 30d: 128,392 (+0% vs the 7 days before)
- Google Play downloads 7d: 25,302 | 30d: 107,787 (-5% vs the 7 days before)
Downloads of the product: 56,310 in 7 days
- Store page 7d: 123,456 impressions`;

test.each([
  ['Downloads 7d: **123,456** this week', ''],
  ['You had 40,000 new downloads in the last 7 days.', ''],
  ['• Revenue is flat. Installs reached 99,000 this week.', '• Revenue is flat.'],
  ['Downloads 7d: **31,008** | 30d: 128,392 (+0% vs the 7 days before)'],
  ['Both stores together: 56,310 downloads this week.'],
  ['25.3K Google Play installs in 7 days'],
  ['Downloads 7d rose 12% this week, by 1,900.'],
  ['That is 4,430 downloads a day this week.'],
  ['Aim for 50,000 downloads a month.'],
])('%s', (written, kept = written) => {
  expect(withoutWrongDownloads(written, data)).toBe(kept);
});
