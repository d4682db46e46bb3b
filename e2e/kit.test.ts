/** The UI kit as people use it who see it, who only have a keyboard, or who hear it. */

import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';

let instance: Instance;
let page: Page;

beforeAll(async () => {
  instance = await startInstance({ development: true });
  page = instance.page;
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.goto(new URL('/kit', instance.address).href);
});
afterAll(() => instance?.stop());

/** Comes from another room, so that nothing is left of what an earlier test did in this one. */
async function visit(room: string): Promise<void> {
  for (const name of ['Theme', room]) await page.getByRole('tab', { name, exact: true }).click();
  await page.getByRole('tab', { name: room, selected: true }).waitFor();
}

const { button } = partsOf(() => page);

const isFocused = (element: Locator) =>
  expect.poll(() => element.evaluate((node) => node === document.activeElement)).toBe(true);

const isGone = (element: Locator) => element.waitFor({ state: 'detached' });

describe('controls', () => {
  beforeEach(() => visit('Controls'));

  test('a segmented control always has one choice and skips what is disabled', async () => {
    const control = page.getByRole('radiogroup', { name: 'One option disabled' });
    const chosen = () => control.getByRole('radio', { checked: true }).getAttribute('value');
    await control.getByRole('radio', { name: 'Chart' }).click();
    expect(await chosen()).toBe('chart');
    await page.keyboard.press('ArrowRight');
    await expect.poll(chosen).toBe('table');
    await control.getByRole('radio', { name: 'Delete' }).click();
    expect(await chosen()).toBe('table');
  });

  test('a select is worked by keyboard and shows its placeholder, then its choice', async () => {
    const range = page.getByRole('combobox', { name: 'Range' });
    expect(await range.innerText()).toBe('Choose a range');
    await range.focus();
    await page.keyboard.press('Enter');
    await page.getByRole('option', { name: 'Last 7 days' }).waitFor();
    await page.keyboard.type('all');
    await page.locator('[role="option"][data-highlighted]', { hasText: 'All time' }).waitFor();
    await page.keyboard.press('Enter');
    await expect.poll(() => range.innerText()).toBe('All time');
    await isFocused(range);
  });
});

describe('overlays', () => {
  beforeEach(() => visit('Overlays'));

  test('a dialog opened with the pointer takes the focus itself, by keyboard its first control', async () => {
    const dialog = page.getByRole('dialog', { name: 'Connect an account' });
    await button('Open dialog').click();
    await isFocused(dialog);
    await button('Close', dialog).click();
    await isGone(dialog);
    await isFocused(button('Open dialog'));
    await page.keyboard.press('Enter');
    await isFocused(dialog.getByLabel('API key'));
    await page.keyboard.press('Escape');
    await isFocused(button('Open dialog'));
  });

  test('after a dialog that a menu opened, the focus is at the menu’s button', async () => {
    await button('App actions').focus();
    await page.keyboard.press('Enter');
    await page.getByRole('menuitem', { name: 'Rename…' }).waitFor();
    await page.keyboard.press('Enter');
    await isFocused(page.getByRole('textbox', { name: 'Name' }));
    await page.keyboard.press('Escape');
    await isFocused(button('App actions'));
  });

  test('a popover shows above the dialog it opens from, and Escape closes one layer at a time', async () => {
    await button('Open dialog').click();
    const dialog = page.getByRole('dialog', { name: 'Connect an account' });
    await button('Choose a country', dialog).click();
    const norway = page.getByRole('option', { name: 'Norway' });
    await page.keyboard.type('nor');
    await isGone(page.getByRole('option', { name: 'Japan' }));
    expect(await dialog.getByRole('option').count()).toBe(0);
    await norway.click({ trial: true });
    await page.keyboard.press('Escape');
    await isGone(norway);
    expect(await dialog.isVisible()).toBe(true);
    await page.keyboard.press('Escape');
    await isGone(dialog);
  });

  test('only the answer “yes” confirms', async () => {
    const question = page.getByRole('alertdialog', { name: 'Delete this saved command?' });
    await button('Delete command…').click();
    await isFocused(button('Cancel', question));
    await page.keyboard.press('Enter');
    await isGone(question);
    expect(await page.getByRole('status').first().innerText()).toBe('Nothing chosen yet.');
    await button('Delete command…').click();
    await button('Delete', question).click();
    await isGone(question);
    await page.getByRole('status').getByText('Deleted.').waitFor();
  });

  test('a question stays open until what it asks about is done, and says why it failed', async () => {
    await button('Leave workspace…').click();
    const question = page.getByRole('alertdialog');
    await button('Leave', question).click();
    await question.getByRole('alert').getByText('The service does not answer.').waitFor();
    await button('Leave', question).click();
    await isGone(question);
    await page.getByRole('status').getByText('Left.').waitFor();
  });

  test('a tooltip shows for whoever comes by keyboard', async () => {
    await page.keyboard.press('Tab');
    await button('Copy').focus();
    await page.getByRole('tooltip', { name: 'Copy' }).waitFor();
  });
});

test('an icon that can’t be loaded gives way to the empty one and loses its ribbon', async () => {
  await visit('States');
  const icon = page.getByAltText("An icon that can't be loaded");
  await expect.poll(() => icon.getAttribute('src')).toBe('/empty-app-logo.png');
  expect(await icon.locator('..').innerText()).toBe('');
});

test('a table row is pressed by keyboard, and its buttons have their own presses', async () => {
  await visit('Layout');
  const row = page.getByRole('row', { name: 'Japan' });
  await button('Leave out Japan').click();
  expect(await row.getAttribute('data-state')).toBe(null);
  await row.focus();
  await page.keyboard.press('Enter');
  await expect.poll(() => row.getAttribute('data-state')).toBe('selected');
});

test('of a long list only what is in sight is drawn', async () => {
  await visit('Layout');
  const reviews = page.getByRole('list', { name: 'Reviews' });
  await reviews.getByText('Review 2', { exact: true }).hover();
  expect(await reviews.getByRole('listitem').count()).toBeLessThan(30);
  // A list that was only just drawn may miss the first turn of the wheel.
  const scrollOn = async () => {
    await page.mouse.wheel(0, 10_000);
    return reviews.getByText(/^Review \d{3}/).count();
  };
  await expect.poll(scrollOn).toBeGreaterThan(0);
});

test('charts and calendars follow the arrow keys', async () => {
  await visit('Charts');
  await page.getByRole('application', { name: 'Downloads a day' }).focus();
  await page.keyboard.press('ArrowRight');
  await page.getByText('App Store', { exact: true }).waitFor();
  const calendar = page.locator('.ui-calendar').first();
  await calendar.locator('[data-state="single"]').focus();
  await page.keyboard.press('ArrowDown');
  await isFocused(calendar.getByRole('button', { name: /March 21/ }));
});

describe('chat', () => {
  beforeEach(() => visit('Chat'));

  test('Enter sends, Shift+Enter starts a line, and the box follows its text up to its limit', async () => {
    const prompt = page.getByRole('textbox', { name: 'Question' });
    const height = () => prompt.evaluate((node) => node.clientHeight);
    const empty = await height();
    await prompt.focus();
    for (let line = 0; line < 30; line++) await page.keyboard.press('Shift+Enter');
    await expect.poll(height).toBe(240);
    await page.keyboard.type('How is Tidepool?');
    await page.keyboard.press('Enter');
    await page.getByText('How is Tidepool?').waitFor();
    await expect.poll(height).toBe(empty);
  });

  test('a conversation opens at its end and stays there, unless its reader has gone up', async () => {
    const conversation = page.getByRole('list', { name: 'Conversation' });
    const frame = page.locator('.overflow-y-auto', { has: conversation });
    const toEnd = () => frame.evaluate((it) => it.scrollHeight - it.clientHeight - it.scrollTop);
    const ask = async () => {
      await page.getByRole('textbox', { name: 'Question' }).fill('Again');
      await page.keyboard.press('Enter');
    };
    const answer = conversation.getByText('Searches rose again.');
    await answer.waitFor();
    expect(await toEnd()).toBeLessThan(1);
    expect(await conversation.getByRole('listitem').count()).toBeLessThan(30);
    await ask();
    const isAnswered = () => button('Thoughts').getAttribute('aria-expanded');
    await expect.poll(isAnswered).toBe('true');
    await expect.poll(isAnswered).toBe('false');
    await expect.poll(toEnd).toBeLessThan(1);
    await frame.evaluate((it) => Object.assign(it.parentElement?.style ?? {}, { height: '200px' }));
    await expect.poll(toEnd).toBeLessThan(1);

    await ask();
    await frame.hover();
    await page.mouse.wheel(0, -3000);
    await expect.poll(toEnd).toBeGreaterThan(2000);
    const inSight = conversation.getByText('Remark 285.');
    // Waits until it stands still.
    await inSight.hover({ trial: true });
    const place = () =>
      inSight.evaluate((it) => {
        const top = it.closest('.overflow-y-auto')?.getBoundingClientRect().top ?? 0;
        return it.getBoundingClientRect().top - top;
      });
    const before = await place();
    await expect.poll(isAnswered).toBe('false');
    expect(await place()).toBe(before);
  });

  test('thoughts open while they stream and close at their end; drawn blocks stay', async () => {
    const thoughts = button('Thoughts');
    expect(await thoughts.getAttribute('aria-expanded')).toBe('false');
    await page.getByRole('textbox', { name: 'Question' }).fill('Again');
    await page.keyboard.press('Enter');
    await expect.poll(() => thoughts.getAttribute('aria-expanded')).toBe('true');
    const heading = await page
      .getByRole('heading', { name: 'Tidepool lost ground' })
      .elementHandle();
    await expect.poll(() => thoughts.getAttribute('aria-expanded')).toBe('false');
    expect(await heading?.evaluate((node) => node.isConnected)).toBe(true);
  });

  test('answers load no pictures, and their links leave the page', async () => {
    expect(await page.locator('.ui-markdown img').count()).toBe(0);
    await page.context().route('https://example.com/**', (route) => route.abort());
    const sent: string[] = [];
    page.on('websocket', (socket) =>
      socket.on('framesent', ({ payload }) => sent.push(String(payload))),
    );
    await page.reload();
    await page.getByRole('link', { name: 'the chart' }).click();
    const handedOver = () => sent.some((text) => /open-?external.*example\.com\/chart/i.test(text));
    await expect.poll(handedOver).toBe(true);
  });
});

test('no room is wider than a narrow window, and none makes the page complain', async () => {
  await page.setViewportSize({ width: 420, height: 760 });
  instance.problems.length = 0;
  for (const room of ['Theme', 'Controls', 'Overlays', 'Layout', 'Charts', 'Chat', 'Settings']) {
    await visit(room);
    const width = await page.evaluate(() => document.documentElement.scrollWidth);
    expect({ room, width }).toEqual({ room, width: 420 });
  }
  expect(instance.problems).toEqual([]);
});
