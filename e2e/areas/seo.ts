import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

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

test('a keyword that 500 others have left behind opens from what has moved', async () => {
  const { HOME = '' } = running.instance.environment;
  const store = new DatabaseSync(path.join(HOME, '.orvanta', 'seo-growth.db'));
  const lost = store.prepare('SELECT * FROM seo_keywords LIMIT 1').get() ?? {};
  const names = Object.keys(lost);
  const add = store.prepare(
    `INSERT INTO seo_keywords (${names}) VALUES (${names.map((name) => `$${name}`)})`,
  );
  store.exec('BEGIN');
  for (let number = 1; number <= 500; number += 1) {
    const best = { latest_website_position: 1, previous_website_position: 1 };
    add.run({ ...lost, ...best, id: `best-${number}`, keyword: `best ${number}` });
  }
  const change = (statement: string) => store.prepare(statement).run(String(lost.id));
  change('UPDATE seo_keywords SET latest_website_position = NULL WHERE id = ?');
  change('UPDATE seo_rank_checks SET website_position = 4 WHERE keyword_id = ?');
  store.exec('COMMIT');
  store.close();

  await button('Local Data').click();
  await button(/^SEO Growth/).click();
  await main().getByRole('row').nth(1).click();
  await button(new RegExp(`^${lost.keyword}.*#4`)).click();
  await main().getByText('Position over time').waitFor();
  await button('SEO').click();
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
