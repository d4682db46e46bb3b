/** What was typed and neither saved nor sent: it is there again when its owner comes back to the page. */

import { create } from 'zustand';
import { onOwnerChange } from './session.ts';

const useTyped = create<Readonly<Record<string, unknown>>>()(() => ({}));
onOwnerChange(() => useTyped.setState({}, true));

/** Like `useState`; `name` is that of the page and of the entry. Keys and passwords don't wait here. */
export function useUnsaved<Value>(
  name: string,
  first: Value,
): [Value, (change: Value | ((now: Value) => Value)) => void] {
  const valueIn = (all: Readonly<Record<string, unknown>>) =>
    name in all ? (all[name] as Value) : first;
  const change = (next: Value | ((now: Value) => Value)) =>
    useTyped.setState((all) => ({
      [name]: next instanceof Function ? next(valueIn(all)) : next,
    }));
  return [useTyped(valueIn), change];
}
