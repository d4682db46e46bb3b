import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';

const theme = readFileSync(path.join(import.meta.dirname, 'theme.css'), 'utf8');

function token(name: string): string {
  const value = new RegExp(`--${name}: (#[0-9a-f]{6});`).exec(theme)?.[1];
  if (!value) throw new Error(`theme.css has no colour --${name}`);
  return value;
}

function luminance(colour: string): number {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5]
    .map((at) => Number.parseInt(colour.slice(at, at + 2), 16) / 255)
    .map((part) => (part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function contrast(one: string, other: string): number {
  const [light = 0, dark = 0] = [luminance(one), luminance(other)].sort((a, b) => b - a);
  return (light + 0.05) / (dark + 0.05);
}

const TEXTS = [
  'color-foreground',
  'text-color-muted',
  'color-faint',
  'color-success',
  'color-warning',
  'color-info',
  'color-highlight',
  'color-destructive',
];

test.each(TEXTS)('%s can be read on every surface', (text) => {
  for (const surface of ['window', 'card', 'raised', 'muted']) {
    const ratio = contrast(token(text), token(`color-${surface}`));
    expect(ratio, `on ${surface}`).toBeGreaterThanOrEqual(4.5);
  }
});

test('the primary button can be read', () => {
  expect(contrast(token('color-on-primary'), token('color-primary'))).toBeGreaterThanOrEqual(4.5);
});
