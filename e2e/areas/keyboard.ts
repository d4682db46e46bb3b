/*
 * Uses the app by keyboard and watches where the focus goes. The first test makes two proposals
 * and declines both without the mouse; the second leaves a half-written reply with Escape and must
 * be asked before the text is lost.
 */
import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);
/**
 * Waits until the focused element contains the text, so it holds for a card, a column or a button.
 */
const focused = (text: string) =>
  running.instance.page.locator(':focus', { hasText: text }).waitFor();

test('one proposal after the other is decided without a search for the next', async () => {
  const { page } = running.instance;
  // Two proposals, so that one is left to move to after the first decision.
  for (const what of ['compass', 'legend']) {
    await section('Chat');
    await page.getByLabel('Question').fill(`Create an issue in Linear to fix the ${what}`);
    await page.keyboard.press('Enter');
    const proposals = main().getByRole('list', { name: 'Proposed actions' });
    await proposals.getByText(`Fix the ${what}`).first().waitFor();
  }
  await page.keyboard.press('Control+K');
  await page.getByPlaceholder('Search pages, apps, tools…').waitFor();
  await page.keyboard.type('approve');
  await page.keyboard.press('Enter');
  await button('Decline').first().waitFor();
  await focused('Pending');
  // Gives 1 when the focus is on a Decline button and 0 otherwise.
  const isAtDecline = () => button('Decline').and(page.locator(':focus')).count();
  // Declining the first card hands the focus to the compass card, and declining that one, with no
  // card left, to "Pending". At most eight Tabs are tried; if Decline isn't reached, the focus
  // wait below fails.
  for (const next of ['Fix the compass', 'Pending']) {
    // Past the boxes that choose several, the card and its first button.
    for (let tabs = 0; tabs < 8 && !(await isAtDecline()); tabs++) await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await focused(next);
  }
});

test('a written reply outlives Escape', async () => {
  const { page } = running.instance;
  await button('Reviews').click();
  await button('Reply').first().click();
  const reply = page.getByLabel('Your reply');
  await reply.fill('Thank you');
  await page.keyboard.press('Escape');
  // Escape with text in the box asks first; this way back must find the text unchanged.
  await button('Keep writing').click();
  expect(await reply.inputValue()).toBe('Thank you');
  await page.keyboard.press('Escape');
  await button('Discard').click();
  // Once the reply is discarded, the focus returns to a Reply button and isn't lost.
  await focused('Reply');
  expect(running.instance.problems).toEqual([]);
});
