import { expect, test } from 'vitest';
import { readKnowledgeFile } from './knowledge-file.ts';

const file = (name: string, content: BlobPart, type = '') => new File([content], name, { type });

test.each([
  [file('notes.v2.MD', ' Ship it '), { text: 'Ship it', title: 'notes.v2' }],
  [file('plan', '{}', 'application/json'), { text: '{}', title: 'plan' }],
])('the text file $name', async (given, read) => {
  expect(await readKnowledgeFile(given)).toEqual(read);
});

test.each([
  [file('report.pdf', 'x', 'application/pdf'), 'Only text files'],
  [file('notes.txt', ' \n'), 'no readable text'],
  [file('notes.txt', new Uint8Array(2 * 1024 * 1024 + 1)), 'too large'],
])('$name is refused', async (given, reason) => {
  await expect(readKnowledgeFile(given)).rejects.toThrow(reason);
});
