import { expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { besideHostedService } from './hosted.ts';
import { partsOf } from './screen.ts';

const company = createCompany({ days: 10 });
const running = besideHostedService(company);
const { button } = partsOf(() => running.instance.page);

test('a planned clip shows its post, and is rejected together with it', async () => {
  const { instance, hosted } = running;
  const { page } = instance;
  const consent = new URLSearchParams({ state: `tiktok ${company.ownerEmail}`, code: 'given' });
  await fetch(`${hosted.address}/social/callback?${consent}`);

  await button('UGC').click();
  await page.getByRole('tab', { name: 'Creators' }).click();
  await button('New persona').click();
  await button(/Leo · Student/).click();
  await page.getByLabel('Name').fill('Leonard');
  await button('Use Leonard').click();
  await button('Generate looks').click();
  await button('Candidate for the look').first().click({ timeout: 60_000 });
  await button('Use as look').click();
  await button('New clip').click();
  await page.getByLabel('Script').fill('Low tide is at six.');
  await button('Continue').click();
  await button('Approve').click({ timeout: 90_000 });
  const review = page.getByRole('dialog', { name: 'Approve clip' });
  await review.getByRole('checkbox').first().waitFor();
  for (const point of await review.getByRole('checkbox').all()) await point.click();
  await review.getByRole('button', { name: 'Approve' }).click();

  await button('Schedule').click();
  const planning = page.getByRole('dialog', { name: 'Schedule post' });
  await planning.getByRole('checkbox').click();
  await planning.getByLabel('When').fill('2099-05-04T09:00');
  await planning.getByLabel('Caption').fill('Never late for the tide');
  await planning.getByRole('button', { name: 'Schedule' }).click();
  await page.getByText('May 4, 09:00 AM').waitFor();
  expect(await button('Schedule').count()).toBe(0);
  await instance.picture('planned-clip');

  await button('Reject').click();
  await instance.picture('reject-planned-clip');
  await button('Reject and delete the post').click();
  await page.getByText('Rejected').waitFor();
  await page.getByText('May 4, 09:00 AM').waitFor({ state: 'detached' });
  await button('Social Media').click();
  await page.getByText('Never late for the tide').waitFor({ state: 'detached' });
});
