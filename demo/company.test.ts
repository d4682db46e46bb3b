import { expect, test } from 'vitest';
import { addDays } from '#common/days.ts';
import { adDay, campaignsOf, createCompany, storeDay, subscriptionDay } from './company.ts';

const company = createCompany({ days: 60 });

test('subscribers add up from day to day, in every country', () => {
  for (const app of company.apps) {
    for (const product of app.products) {
      for (const country of company.countries) {
        const before = subscriptionDay(app, product, country, addDays(company.lastDay, -1));
        const day = subscriptionDay(app, product, country, company.lastDay);
        expect(before.active + day.started + day.reactivated - day.expired).toBe(day.active);
        expect(Math.min(...Object.values(day))).toBeGreaterThanOrEqual(0);
      }
    }
  }
});

test('the same day has the same figures at every run, and apps sell every day', () => {
  const [app] = company.apps;
  const [country] = company.countries;
  const [campaign] = campaignsOf(company);
  const keyword = campaign?.adGroups[0]?.keywords[0];
  if (!app || !country || !campaign || !keyword) throw new Error('the company is empty');
  expect(storeDay(app, country, '2026-03-14')).toEqual(storeDay(app, country, '2026-03-14'));
  expect(company.days.every((day) => storeDay(app, country, day).downloads > 0)).toBe(true);
  expect(adDay(campaign, keyword, country, company.lastDay).taps).toBeGreaterThan(0);
});
