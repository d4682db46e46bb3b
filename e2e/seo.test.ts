import { expect, test } from 'vitest';
import { besideOutsideServices } from './outside.ts';
import { partsOf } from './screen.ts';

const running = besideOutsideServices({ customersPerProject: 5 });

const { button, main } = partsOf(() => running.instance.page);
const tab = (name: string) => running.instance.page.getByRole('tab', { name, exact: true }).click();
const field = (name: string) => main().getByLabel(name, { exact: true });

test('a found idea is tracked, and a scan tells where the website stands for it', async () => {
  await button('SEO').click();
  await tab('Research');
  await field('Seed phrase').fill('tide times');
  await button('Find ideas').click();
  const idea = main()
    .getByRole('checkbox', { name: /^Select (?!all)/, disabled: false })
    .first();
  const keyword = (await idea.getAttribute('aria-label'))?.replace('Select ', '') ?? '';
  await idea.click();
  await button('Track 1 keyword').click();
  await main().getByText('1 keyword added').waitFor();

  await button('Scan now').click();
  await main()
    .getByText(/Scan finished — checked 31/)
    .waitFor();
  await tab('Rank tracker');
  await field('Search keywords').fill(keyword);
  const row = main().getByRole('row').filter({ hasText: keyword }).first();
  await row.getByText('just now').waitFor();
  await row.click();
  await main().getByRole('complementary', { name: keyword }).getByText('Who ranks').waitFor();
});

test('an audit finds what is wrong with a website', async () => {
  await tab('Site audit');
  await field('Start URL').fill(running.outside.website.address);
  await button('Start audit').click();
  await main().getByText('Health score').waitFor();
  await main().getByText('Broken internal link').click();
  await running.instance.page
    .getByRole('dialog')
    .getByText(running.outside.website.address.slice(7))
    .first()
    .waitFor();
  expect(running.instance.problems).toEqual([]);
});
