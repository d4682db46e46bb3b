import { readFileSync } from 'node:fs';
import { beforeAll, expect, test } from 'vitest';
import { adDay, adRevenue, type Campaign, campaignsOf } from '../../demo/company.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const campaigns = campaignsOf(company);
const discovery = campaigns[1]?.id;

beforeAll(() => button('Ads Intelligence').click());

const { button, main, section } = partsOf(() => running.instance.page);
const row = (name: string) => main().getByRole('row').filter({ hasText: name });

/** Of the newest 28 complete days. */
function roasOf(campaign: Campaign): string {
  const cells = company.days.slice(-28).flatMap((day) =>
    campaign.adGroups.flatMap(({ keywords }) =>
      keywords.map((keyword) => ({
        revenue: adRevenue(campaign, keyword, day),
        spend: campaign.countries.reduce(
          (sum, country) => sum + adDay(campaign, keyword, country, day).spend,
          0,
        ),
      })),
    ),
  );
  const sum = (member: 'revenue' | 'spend') => cells.reduce((all, cell) => all + cell[member], 0);
  return `${(sum('revenue') / sum('spend')).toFixed(2)}x`;
}

test('after a sync every campaign has the return that RevenueCat knows of it', async () => {
  await main().getByText('No Apple Search Ads figures yet').waitFor();
  await main().getByRole('button', { name: 'Sync' }).click();
  for (const campaign of campaigns.slice(0, 2)) {
    await row(campaign.name).getByText(roasOf(campaign)).waitFor();
  }
  await main().getByText('Scale: ').first().waitFor();
});

test('the rows on the screen become a file', async () => {
  await running.instance.page.getByLabel('Filter by name').fill('brand');
  const [download] = await Promise.all([
    running.instance.page.waitForEvent('download'),
    button('Export CSV').click(),
  ]);
  expect(download.suggestedFilename()).toMatch(/^apple-ads-campaigns-[\d-]{10}-to-[\d-]{10}\.csv$/);
  const lines = readFileSync(await download.path(), 'utf8').split('\n');
  expect(lines).toHaveLength(1 + company.apps.length);
  expect(lines[0]).toMatch(/^\u{FEFF}Countries,Name,Campaign,Status,Daily budget,Spend/u);
});

async function approve(question: string, meanwhile?: () => void) {
  await running.instance.page.getByLabel('Question').fill(question);
  await running.instance.page.keyboard.press('Enter');
  await button('Approve').waitFor();
  meanwhile?.();
  await button('Approve').click();
  await button('Approve').waitFor({ state: 'detached' });
}

test('what the owner approves is done in Apple Ads, and what Apple refused is named', async () => {
  await button('Launchmate').click();
  await section('Chat');
  await approve('Pause Tidewatch · Discovery');
  const paused = () =>
    running.outside.appleAds.campaigns.find(({ id }) => id === discovery)?.status;
  await expect.poll(paused).toBe('PAUSED');

  // The campaign has "wallpaper" already, so it isn't proposed; "free" is added elsewhere just before.
  const { negativeKeywords } = running.outside.appleAds;
  await approve(
    'Add the negative keywords wallpaper, free, games, ringtone and theme to Discovery',
    () => {
      const [known] = negativeKeywords.filter(({ campaignId }) => String(campaignId) === discovery);
      if (known) negativeKeywords.push({ ...known, id: 7, text: 'free' });
    },
  );
  await section('Actions');
  await main().getByText('3 of 4 negative keywords were added.').first().waitFor();
  const added = negativeKeywords.filter(({ campaignId }) => String(campaignId) === discovery);
  expect(added).toHaveLength(5);
  expect(running.instance.problems).toEqual([]);
});
