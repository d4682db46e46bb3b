import { expect, test } from 'vitest';
import type { DraggedHandle } from '../editor-store/store.ts';
import { CATALOG_ITEMS, connectCandidates } from './catalog.ts';

const edit = { id: 'edit', type: 'sequence' as const, position: { x: 0, y: 0 }, data: {} };

test.each<[string, DraggedHandle | undefined, string[]]>([
  [
    'a creator',
    { nodeId: 'x', handleId: 'persona', handleType: 'source' },
    [
      'Photo:persona',
      'Phone-in-hand:persona',
      'Talking clip:persona',
      'Reaction:persona',
      'Voiceover:persona',
    ],
  ],
  [
    'an input for sound',
    { nodeId: 'edit', handleId: 'voiceover', handleType: 'target' },
    ['Voiceover:audio', 'Music:audio'],
  ],
  ['a node that is gone', { nodeId: 'gone', handleId: 'shots', handleType: 'target' }, []],
  ['nothing', undefined, CATALOG_ITEMS.map(({ label }) => `${label}:`)],
])('%s can be joined by what fits it', (_, from, expected) => {
  const found = connectCandidates(from, [edit]);
  expect(found.map(({ item, handle }) => `${item.label}:${handle}`)).toEqual(expected);
});
