import { expect, test } from 'vitest';
import {
  creatorHref,
  parseUgcPath,
  studioFileHref,
  UGC_CREATORS_HREF,
  UGC_STUDIO_HREF,
} from './navigation.tsx';

test.each([
  [UGC_CREATORS_HREF, { section: 'creators' }],
  [creatorHref('a b'), { section: 'creators', personaId: 'a b' }],
  ['/dashboard/ugc', { section: 'creators' }],
  ['/dashboard/ugc/other', { section: 'creators' }],
  [UGC_STUDIO_HREF, { section: 'studio' }],
  [`${UGC_STUDIO_HREF}/`, { section: 'studio' }],
  [`${studioFileHref('a b/c')}?from=clip`, { section: 'studio-file', fileId: 'a b/c' }],
  [studioFileHref('a', 'cut 1'), { section: 'studio-file', fileId: 'a', editId: 'cut 1' }],
  ['/dashboard/ugcs', null],
  ['/dashboard/social-media/compose', null],
])('%s leads to %o', (path, target) => {
  expect(parseUgcPath(path)).toEqual(target);
});
