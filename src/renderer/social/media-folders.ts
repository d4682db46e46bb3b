/** Where folders lie within each other. */

import type { SocialMediaFolder } from '#common/social.ts';

type Folder = Pick<SocialMediaFolder, 'id' | 'parentId' | 'name'>;

/** The names from the top down; empty for an id that isn't in the list. */
export function folderPath(folders: readonly Folder[], folderId: string): string {
  const met = new Set<Folder>();
  let folder = folders.find(({ id }) => id === folderId);
  while (folder && !met.has(folder)) {
    met.add(folder);
    const above: string | null = folder.parentId;
    folder = folders.find(({ id }) => id === above);
  }
  return [...met]
    .reverse()
    .map(({ name }) => name)
    .join(' / ');
}

/** All folders below this one, at any depth. */
export function descendantFolderIds(folders: readonly Folder[], rootId: string): Set<string> {
  const found = new Set<string>();
  const waiting = [rootId];
  while (waiting.length > 0) {
    const parent = waiting.pop();
    for (const { id, parentId } of folders) {
      if (parentId !== parent || found.has(id)) continue;
      found.add(id);
      waiting.push(id);
    }
  }
  return found;
}
