/** What the shown page puts into the top bar, kept apart so that only the bar follows its changes. */

import type { ReactNode } from 'react';
import { create } from 'zustand';
import {
  PageHeaderContext,
  type PageHeaderExtension,
  type PageHeaderRegistry,
  PageTitleContext,
  type PageTitleRegistry,
} from '#renderer/ui/layout/page-header.tsx';

type HeaderContent = {
  extensions: ReadonlyMap<number, PageHeaderExtension>;
  actions: ReadonlyMap<string, ReactNode>;
};

const useHeaderStore = create<HeaderContent>()(() => ({
  extensions: new Map(),
  actions: new Map(),
}));

function without<Key, Value>(map: ReadonlyMap<Key, Value>, key: Key): ReadonlyMap<Key, Value> {
  const rest = new Map(map);
  rest.delete(key);
  return rest;
}

const { setState } = useHeaderStore;
let lastOwnerId = 0;

const extensionRegistry: PageHeaderRegistry = {
  allocateOwnerId: () => {
    lastOwnerId += 1;
    return lastOwnerId;
  },
  registerExtension: (ownerId, extension) =>
    setState(({ extensions }) => ({ extensions: new Map(extensions).set(ownerId, extension) })),
  unregisterExtension: (ownerId) =>
    setState(({ extensions }) => ({ extensions: without(extensions, ownerId) })),
};

const actionRegistry: PageTitleRegistry = {
  _registerActions: (id, children) =>
    setState(({ actions }) => ({ actions: new Map(actions).set(id, children) })),
  _unregisterActions: (id) => setState(({ actions }) => ({ actions: without(actions, id) })),
};

export function HeaderRegistries({ children }: { children: ReactNode }) {
  return (
    <PageHeaderContext value={extensionRegistry}>
      <PageTitleContext value={actionRegistry}>{children}</PageTitleContext>
    </PageHeaderContext>
  );
}

/**
 * All registrations together: contents side by side, those of a page before those of its parts, though
 * parts register first; of single settings the newest.
 */
export function useHeaderContent() {
  const { extensions, actions } = useHeaderStore();
  const all = [...extensions].toSorted(([one], [other]) => one - other);
  const newest = <Member extends keyof PageHeaderExtension>(member: Member) =>
    all.findLast(([, extension]) => extension[member] !== undefined)?.[1][member];
  return {
    inlineMeta: all.map(([id, extension]) => ({ id: String(id), content: extension.inlineMeta })),
    actions: [
      ...all.map(([id, extension]) => ({ id: String(id), content: extension.extraActions })),
      ...[...actions].map(([id, content]) => ({ id, content })),
    ],
    onRefresh: newest('onRefresh'),
    refreshTitle: newest('refreshTitle'),
    refreshing: newest('refreshing') ?? false,
    hideRefresh: newest('hideRefresh') ?? false,
  };
}
