import { expect, test } from 'vitest';
import { mergedText } from './merged-text.ts';

const base = '# Tides\n\n- one\n- two\n\nThe end.';

test.each([
  {
    about: 'changes of different lines both hold',
    text: base.replace('one', 'one!'),
    stored: base.replace('The end', 'To be continued'),
    merged: '# Tides\n\n- one!\n- two\n\nTo be continued.',
  },
  {
    about: 'a line moves with the text around it',
    text: `${base}\n\nMine`,
    stored: `Before\n\n${base}`,
    merged: `Before\n\n${base}\n\nMine`,
  },
  {
    about: 'of one line changed twice the newer stands',
    text: base.replace('one', 'mine'),
    stored: base.replace('one', 'theirs'),
    merged: base.replace('one', 'mine'),
  },
  { about: 'a text may be emptied', text: '', stored: base, merged: '' },
])('$about', ({ text, stored, merged }) => {
  expect(mergedText({ text, base, stored })).toBe(merged);
});
