import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type RunningApplication, runApplication } from './harness.ts';
import { act, canShowWindows, openScreen, type Screen, windowsTitled } from './screen.ts';

describe.skipIf(!canShowWindows)('the ask window', () => {
  let screen: Screen;
  let outside: OutsideServices;
  let application: RunningApplication | undefined;

  beforeAll(async () => {
    screen = await openScreen();
    outside = await startOutsideServices({ company: createCompany({ days: 20 }) });
    application = await runApplication({
      outside,
      environment: { DISPLAY: screen.display, ORVANTA_DISPLAY: '', LOG_LEVEL: 'debug' },
      until: /the page is usable/,
    });
  });
  afterAll(async () => {
    await application?.stop();
    await outside?.close();
    screen.end();
  });

  const shown = () => windowsTitled('Orvanta Desktop', screen);
  const subtitles = () =>
    outside.appStoreConnect.resources
      .all('appInfoLocalizations')
      .map(({ attributes }) => attributes.subtitle)
      .filter((subtitle) => subtitle === 'Tides, surf and wind');

  test('with the main window minimised it answers, takes a decision and leads back', async () => {
    await expect.poll(shown).toHaveLength(1);
    const [main = ''] = shown();
    const open = async () => {
      act(screen, 'windowactivate', '--sync', main, 'key', 'Escape', 'ctrl+k');
      await wait(1000);
      act(screen, 'type', 'ask co-founder');
      act(screen, 'key', 'Return');
      await wait(2000);
      return shown();
    };
    await expect.poll(open).toHaveLength(2);
    act(screen, 'windowminimize', '--sync', main);
    const [own = ''] = shown();
    const click = (x: number, y: number) =>
      act(screen, 'mousemove', '--window', own, `${x}`, `${y}`, 'click', '1');

    const request = 'Change the subtitle to "Tides, surf and wind"';
    // The window takes no keys before it is drawn.
    const ask = async () => {
      click(170, 421);
      act(screen, 'key', 'ctrl+a');
      act(screen, 'type', request);
      act(screen, 'key', 'Return');
      await wait(2000);
      return outside.models.conversations.some(({ question }) => question.includes(request));
    };
    await expect.poll(ask).toBe(true);
    const approve = () => {
      click(479, 247);
      return subtitles();
    };
    await expect.poll(approve, { interval: 1000 }).toHaveLength(1);
    expect(shown()).toEqual([own]);

    click(550, 52);
    await expect.poll(shown).toEqual([main]);
    expect(subtitles()).toHaveLength(1);
  });
});
