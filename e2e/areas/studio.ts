import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button('UGC').click());

const { button } = partsOf(() => running.instance.page);

test('a photo is described, made, and there again when its file is opened', async () => {
  const { page } = running.instance;
  await button('Create new file').click();
  await page.getByText('An empty canvas', { exact: true }).waitFor();
  await page.keyboard.press('/');
  await page.getByPlaceholder('Add a node…').fill('photo');
  await page.keyboard.press('Enter');
  await page.getByLabel('Prompt').fill('A lighthouse keeper with a phone');
  await page.getByText('~$0.04 on fal', { exact: true }).waitFor();
  await page.keyboard.press('Control+Enter');
  const photo = page.getByRole('article', { name: 'Photo' });
  await photo.getByRole('img', { name: 'Photo 1' }).waitFor();

  await page.getByLabel('File name').fill('Lighthouse');
  await page.keyboard.press('Enter');
  // What was typed last is stored on the way out.
  await page.getByLabel('Prompt').fill('A lighthouse keeper at night');
  await button('Back to Studio').click();
  const card = page.getByRole('article', { name: 'Lighthouse' });
  await card.locator('img').waitFor();
  await card.getByText('Lighthouse').click();
  await photo.getByRole('img', { name: 'Photo 1' }).waitFor();
  await photo.getByText('A lighthouse keeper at night').click();
  await page.getByLabel('Prompt').fill('A lighthouse keeper at dawn');
  await page.reload();
  await photo.getByText('A lighthouse keeper at dawn').waitFor();

  await page.keyboard.press('/');
  await page.getByPlaceholder('Add a node…').fill('scene');
  await page.keyboard.press('Enter');
  const scene = await page.getByRole('article', { name: 'Scene' }).boundingBox();
  const { y = 0, height = 0 } = (await photo.boundingBox()) ?? {};
  expect(scene?.y, 'the new node covers the first one').toBeGreaterThan(y + height);
  expect(running.instance.problems).toEqual([]);
});

test('a ready-made creator gets a look, says a line, and the clip is approved', async () => {
  const { page } = running.instance;
  await button('Back to Studio').click();
  await page.getByRole('tab', { name: 'Creators' }).click();
  await button('New persona').click();
  await button(/Leo · Student/).click();
  await page.getByLabel('Name').fill('Leonard');
  await button('Use Leonard').click();
  await button('Generate looks').click();
  const looks = button('Candidate for the look');
  await looks.nth(3).click();
  await looks.nth(1).click();
  await button('Use as look').click();

  await button('New clip').click();
  await page.getByLabel('Script').fill('Low tide is at six. I would have missed it.');
  await button('Continue').click();
  await page.getByText(/This clip costs ~\$\d/).waitFor();
  await button('Generate clip').click();
  await button('Approve').click();
  const review = page.getByRole('dialog', { name: 'Approve clip' });
  await review.getByRole('checkbox').first().waitFor();
  for (const point of await review.getByRole('checkbox').all()) await point.click();
  await review.getByRole('button', { name: 'Approve' }).click();
  await button('Upload & schedule').waitFor();
  await button(/^Make it again ~\$0/).waitFor();
  expect(running.instance.problems).toEqual([]);
});

test('a creator is renamed, archived with the clips kept, and brought back', async () => {
  const { page } = running.instance;
  await button('Edit creator').click();
  await page.getByLabel('Name').fill('Lena');
  await button('Save').click();
  await button('Archive Lena').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Archive' }).click();
  const archived = page.getByRole('radio', { name: 'Archived (1)' });
  await archived.waitFor();
  await expect.poll(() => button('Edit creator').count()).toBe(0);
  await archived.click();
  await page.getByText('Low tide is at six. I would have missed it.').waitFor();
  await button('Bring back').click();
  await button('Edit creator').waitFor();
  expect(running.instance.problems).toEqual([]);
});
