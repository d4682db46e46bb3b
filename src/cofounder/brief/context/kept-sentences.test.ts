import { expect, test } from 'vitest';
import { keepSentences, withoutEmptySections } from './kept-sentences.ts';

test.each([
  ['• Good. Bad! Good?', '• Good. Good?'],
  ['**🤝 If I were you**: Bad one. Wait.', '**🤝 If I were you**: Wait.'],
  ['Hello\n- Bad.\n2. Bad, too\nBye', 'Hello\nBye'],
])('%j without what is bad: %j', (text, kept) => {
  expect(keepSentences(text, (part) => !/bad/i.test(part))).toBe(kept);
});

test('a heading that has nothing under it goes', () => {
  const full = '# ☀️ Monday\n\n**📊 This period**\n• Up\n\n**💡 One insight**: Wait.';
  expect(withoutEmptySections(full)).toBe(full);
  expect(
    withoutEmptySections(`**🎯 Today's focus**\n\n${full}\n\n## ⏰ Still waiting on you\n`),
  ).toBe(`\n${full}`);
});
