import { expect, test } from 'vitest';
import { offeredPlatforms, setupGuide, zones } from './guides.ts';

const places = {
  swiftRepository: 'https://git.example/swift',
  mavenRepository: 'https://maven.example',
  mavenGroup: 'com.example',
  documentation: '',
};

const codeOf = (platform: Parameters<typeof setupGuide>[0], endpoint: string | null) =>
  setupGuide(platform, { key: 'pk_1', endpoint, places })
    .steps.map(({ code }) => code)
    .join('\n');

test.each(['expo', 'ios', 'android', 'flutter'] as const)('the code for %s', (platform) => {
  expect(codeOf(platform, null)).toContain('"pk_1"');
  expect(codeOf(platform, null)).not.toContain('endpoint');
  expect(codeOf(platform, 'https://own.example')).toContain('"https://own.example"');
  // Nobody knows the customer before, and no engine waits outside of a function.
  const [before = ''] = codeOf(platform, null).split('Orvanta.identify');
  expect(before).toContain('Purchases.configure(');
  expect(before).not.toMatch(/^\S.*await/m);
});

test('only code without holes is offered', () => {
  const offered = offeredPlatforms({ ...places, swiftRepository: '', mavenGroup: '' });
  expect(offered.map(({ value }) => value)).toEqual(['expo', 'flutter']);
});

test('each time zone once, the current one near the top', () => {
  expect(zones('UTC').filter((zone) => zone === 'UTC')).toHaveLength(1);
  expect(zones('Europe/Copenhagen').slice(0, 2)).toEqual(['UTC', 'Europe/Copenhagen']);
});
