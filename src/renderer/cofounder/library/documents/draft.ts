/**
 * The text of a document while it is edited. It saves itself a moment after the last change, and lives
 * on without its editor until all is stored.
 */

import { createStore, type StoreApi } from 'zustand/vanilla';
import { onOwnerChange } from '#renderer/data/session.ts';
import { createPause } from '#renderer/ui/pause.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';

export type SaveState = 'idle' | 'dirty' | 'saving' | 'saved' | 'error';

type DraftState = {
  text: string;
  /** What the library holds, but for what others have written since. */
  stored: string;
  save: SaveState;
  error: string | null;
};

export type Draft = Pick<StoreApi<DraftState>, 'getState' | 'getInitialState' | 'subscribe'> & {
  change: (text: string) => void;
  isStored: () => boolean;
  /** At once; done when nothing is left to store, or when storing failed. */
  flush: () => Promise<void>;
  /** For a document that is no more. */
  abandon: () => void;
};

const AUTOSAVE_DELAY_MS = 800;

export function createDraft(
  stored: string,
  /** `base` is what the library got, or gave, before. */
  write: (text: string, base: string) => Promise<unknown>,
): Draft {
  const store = createStore<DraftState>(() => ({
    text: stored,
    stored,
    save: 'idle',
    error: null,
  }));
  const pause = createPause(AUTOSAVE_DELAY_MS);
  let running: Promise<void> | null = null;

  const isStored = () => {
    const { text, stored: latest } = store.getState();
    return text === latest;
  };

  /** One save after the other, so that an earlier text never lands last. */
  async function saveAll() {
    while (!isStored()) {
      const { text, stored: base } = store.getState();
      store.setState({ save: 'saving' });
      try {
        await write(text, base);
      } catch (error) {
        store.setState({ save: 'error', error: getErrorMessage(error) ?? 'Save failed' });
        return;
      }
      store.setState({ stored: text, save: 'saved', error: null });
    }
  }

  const flush = () => {
    pause.cancel();
    running ??= saveAll().finally(() => {
      running = null;
    });
    return running;
  };

  return {
    getState: store.getState,
    getInitialState: store.getInitialState,
    subscribe: store.subscribe,
    isStored,
    flush,
    abandon: () => {
      pause.cancel();
      store.setState(({ text }) => ({ stored: text, save: 'idle', error: null }));
    },
    change: (text) => {
      store.setState({ text });
      // A save that is under way takes up the latest text when it is done.
      if (running) return;
      if (isStored()) {
        pause.cancel();
        store.setState({ save: 'idle' });
      } else {
        store.setState({ save: 'dirty' });
        pause.after(() => void flush());
      }
    },
  };
}

/** By path: of documents with an editor, and of those whose last change isn't stored yet. */
const kept = new Map<string, { draft: Draft }>();
onOwnerChange(() => kept.clear());

export const findDraft = (path: string): Draft | null => kept.get(path)?.draft ?? null;

/** For as long as the document has an editor; who calls the answer ends it. */
export function keepDraft(path: string, draft: Draft): () => void {
  const entry = { draft };
  kept.set(path, entry);
  return () =>
    void draft.flush().then(() => {
      if (draft.isStored() && kept.get(path) === entry) kept.delete(path);
    });
}
