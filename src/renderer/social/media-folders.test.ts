import { expect, test } from 'vitest';
import { descendantFolderIds, folderPath } from './media-folders.ts';

const folder = (id: string, parentId: string | null) => ({ id, parentId, name: id.toUpperCase() });

test('folders know their way up and all that lies below', () => {
  const folders = [folder('a', null), folder('b', 'a'), folder('c', 'b'), folder('lost', 'gone')];
  expect(folderPath(folders, 'c')).toBe('A / B / C');
  expect(folderPath(folders, 'lost')).toBe('LOST');
  expect(folderPath(folders, 'unknown')).toBe('');
  expect([...descendantFolderIds(folders, 'a')]).toEqual(['b', 'c']);
  const loop = [folder('a', 'b'), folder('b', 'a')];
  expect(folderPath(loop, 'a')).toBe('B / A');
});
