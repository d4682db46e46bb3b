/** Which documents are open. They are open again when their owner comes back to the library. */

import { create } from 'zustand';
import { onOwnerChange } from '#renderer/data/session.ts';

type OpenTabs = { paths: readonly string[]; active: string | null };

const NONE: OpenTabs = { paths: [], active: null };

export const useTabs = create<OpenTabs>()(() => NONE);
onOwnerChange(() => useTabs.setState(NONE));

export const openTab = (path: string): void =>
  useTabs.setState(({ paths }) => ({
    paths: paths.includes(path) ? paths : [...paths, path],
    active: path,
  }));

/** Its neighbour takes its place. */
export function withoutTab({ paths, active }: OpenTabs, path: string): OpenTabs {
  const place = paths.indexOf(path);
  const others = paths.filter((one) => one !== path);
  const neighbour = others[place] ?? others.at(-1) ?? null;
  return { paths: others, active: active === path ? neighbour : active };
}

export const closeTab = (path: string): void => useTabs.setState((tabs) => withoutTab(tabs, path));
