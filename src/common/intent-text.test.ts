import { expect, test } from 'vitest';
import { normalizeIntentText } from './intent-text.ts';

test.each([
  ['  What’s new —  in v2.1?! ', 'whats new in v2 1'],
  ['GÖREV İÇİN ığçşöü', 'gorev icin igcsou'],
  ["Don't approve 3FA9c1", 'dont approve 3fa9c1'],
  ['がぎ、は？', 'がぎ は'],
  ['?!', ''],
])('%s is matched as "%s"', (typed, text) => {
  expect(normalizeIntentText(typed)).toBe(text);
});
