/*
 * Goes through the co-founder's screens: where it runs, when briefings come, how proposals are
 * decided and what a refused model key does to a question. The tests share one page and build on
 * each other, so each has to leave the chat or app that the next one starts from. Several reload
 * the page or switch apps midway, to show that a state is kept and not merely displayed. Outside
 * failures are switched on and off around single steps.
 */
import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [tidewatch, orchard] = company.apps;
if (!tidewatch || !orchard) throw new Error('The company has too few apps.');

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);
/**
 * Takes the last match, which in a chat is the newest, as the same words may stand further up.
 */
const text = (words: string | RegExp) => main().getByText(words).last();

async function settings(tab: string) {
  await section('Settings');
  await running.instance.page.getByRole('tab', { name: tab }).click();
}

/**
 * Sends without waiting for an answer; callers wait for the text they expect.
 */
async function ask(question: string) {
  await running.instance.page.getByLabel('Question').fill(question);
  await running.instance.page.keyboard.press('Enter');
}

/**
 * Chat and proposals belong to the chosen app, so this also switches between conversations.
 */
async function pickApp(name: string) {
  await running.instance.page.getByRole('combobox', { name: 'App' }).click();
  await running.instance.page.getByRole('option', { name }).click();
}

test('without a cloud the co-founder runs here by itself, and answers from the synced figures', async () => {
  await settings('Runs on');
  await text('Running on this computer.').waitFor();
  // Choosing the cloud with none connected gives a notice. The choice is then put back, because
  // the later tests need the co-founder on this computer.
  await button(/^Orvanta cloud/).click();
  await text(/^No Orvanta cloud is connected/).waitFor();
  await button(/^This computer/).click();
  await text('Running on this computer.').waitFor();
  await running.instance.call('runLocalSync', {
    provider: 'app_store_connect',
    capability: 'analytics',
  });
  // The first digit can't be zero, so "0 rows" fails, while "1,234 rows from 5 tables, imported
  // just now." passes.
  await text(/^[1-9][\d,]* rows from \d+ tables, imported just now\.$/).waitFor();

  await section('Chat');
  await button('How did my apps do last week?').click();
  await text(`App Store Connect Sales reports, up to ${company.lastDay}`).waitFor();
});

test('the owner decides when briefings come', async () => {
  await settings('Briefings');
  await running.instance.page.getByLabel('Time of day').fill('06:30');
  await button('Sat').click();
  await button('Save').click();
  await text(/^Saved$/).waitFor();
  // After a reload the form can show only what was stored, not what is left from typing.
  await running.instance.page.reload();
  await settings('Briefings');
  const time = running.instance.page.getByLabel('Time of day');
  await expect.poll(() => time.inputValue()).toBe('06:30');
  // One press has turned Saturday off, so it must have been on at the start. The attribute is read
  // once, which is enough after the poll has seen the saved time.
  expect(await button('Sat').getAttribute('aria-pressed')).toBe('false');
  await section('Chat');
});

test('a proposal takes one decision, and says what came of it', async () => {
  await ask('What should I change?');
  await button('Do it').click();
  const proposals = main().getByRole('list', { name: 'Proposed actions' });
  await proposals.getByRole('button', { name: 'Skip' }).click();
  await proposals.getByText('Skipped').waitFor();
  // "Skipped" is awaited first because `count` doesn't wait. The decided item stays in the list
  // but offers no further buttons.
  expect(await proposals.getByRole('listitem').count()).toBe(1);
  expect(await proposals.getByRole('button').count()).toBe(0);

  // The other app starts with an empty chat, so from here `proposals` holds only what is asked for
  // below.
  await pickApp(orchard.name);
  await text('Ask your co-founder anything').waitFor();
  await ask('Create an issue in Linear to fix the widget');
  await proposals.getByText('Fix the widget', { exact: true }).waitFor();
  await text(/Linear isn't connected, so this can't be carried out until it is/).waitFor();
  await proposals.getByRole('button', { name: 'Connect Linear' }).waitFor();
  await ask('Report a bug about the alarm');
  // Two proposals are open now, so this one is told apart by its text. The locator is resolved at
  // each use and therefore works after the reload too.
  const alarm = proposals.getByRole('listitem').filter({ hasText: 'The alarm' });
  await alarm.waitFor();
  // It waits for whoever closes the window first.
  await running.instance.page.reload();
  await pickApp(orchard.name);
  // Approval is accepted although Linear isn't connected; the outcome then says that nothing was
  // changed.
  await alarm.getByRole('button', { name: 'Approve' }).click();
  const outcome = 'Blocked: Linear: not connected, so nothing was changed.';
  await alarm.getByText(outcome).waitFor();
  // Whoever looks elsewhere meanwhile finds the same.
  await section('Settings');
  await section('Chat');
  await alarm.getByText(outcome).waitFor();
  // The alarm is decided, so the one Skip left is the widget's. With two, the strict locator would
  // throw.
  await proposals.getByRole('button', { name: 'Skip' }).click();
});

test('a question that a revoked key has stopped waits until the key is mended', async () => {
  // Serves for accepted and refused keys alike; `answer` is the message that the save has to
  // bring.
  const saveKey = async (key: string, answer: RegExp) => {
    await settings('Models');
    await running.instance.page.getByLabel('OpenAI API key', { exact: true }).fill(key);
    await button('Save').click();
    await text(answer).waitFor();
  };
  const saveGoodKey = async () => {
    await saveKey(running.outside.models.apiKey, /^Saved$/);
    expect(
      await running.instance.page.getByLabel('OpenAI API key', { exact: true }).inputValue(),
    ).toBe('');
    await section('Chat');
  };
  await settings('Models');
  await running.instance.page.getByRole('combobox', { name: 'Provider' }).click();
  await running.instance.page.getByRole('option', { name: 'OpenAI' }).click();
  await saveKey('sk-wrong', /^OpenAI refuses this key/);
  await saveGoodKey();
  // Switched on after the good key is saved, since saving has just been seen to refuse a bad one.
  // The high count keeps repeated requests from using up the failures.
  running.outside.models.openai.fail({ status: 401, times: 100 });
  await ask('How are my apps?');
  await text(/^OpenAI refused your API key/).waitFor();

  const box = running.instance.page.getByRole('textbox', { name: 'Question' });
  // Typed but not sent: the draft has to survive the reload, along with the failed question.
  await box.fill('And what about');
  await running.instance.page.reload();
  await expect.poll(() => box.inputValue()).toBe('And what about');
  await box.fill('');
  await text(/^OpenAI refused your API key/).waitFor();

  // It fails again while its owner looks at another app, and is there when they come back.
  running.outside.models.openai.recover();
  // The delay leaves a second to switch apps, so the refusal arrives while the other chat is open.
  running.outside.models.openai.fail({ status: 401, times: 100, delayMs: 1000 });
  await button('Try again').click();
  await pickApp(tidewatch.name);
  await box.fill('Meanwhile');
  // Text is needed before Send can be enabled. That it is shows that the pending question of one
  // app doesn't block the other.
  await expect.poll(() => button('Send').isEnabled()).toBe(true);
  expect(await button('Try again').count()).toBe(0);
  await box.fill('');
  await pickApp(orchard.name);
  await text(/^OpenAI refused your API key/).waitFor();
  // The provider has to answer again before the key is saved, or the save could be refused as
  // well.
  running.outside.models.openai.recover();
  await saveGoodKey();
  // The question isn't typed again: the retry has to send the one that was kept.
  await button('Try again').click();
  await text(/^Over the last 7 days your apps had/).waitFor();
  await expect.poll(() => button('Try again').count()).toBe(0);
  expect(running.instance.problems).toEqual([]);
});
