/**
 * The browser's own file dialogs, asked for through a window's page. They look like the system's on
 * every system, and only the main process learns the paths.
 */

import { rmSync } from 'node:fs';
import type { Browser } from './browser.ts';

export type FileDialogs = {
  /** The paths of the chosen files, none when the user cancelled. */
  openFiles: (extensions: readonly string[]) => Promise<string[]>;
  /** Where to write a file, or null when the user cancelled. */
  saveFile: (defaultName: string) => Promise<string | null>;
};

export type ShownPage = { browser: Browser; sessionId: string };

type RemoteObject = { objectId?: string; className?: string; value?: unknown };
type DownloadBegin = { guid: string; url: string };
type DownloadProgress = { guid: string; state: string; filePath?: string };

export function createFileDialogs(shownPage: () => Promise<ShownPage>): FileDialogs {
  return {
    openFiles: async (extensions) => {
      const { browser, sessionId } = await shownPage();
      const accept = extensions.map((extension) => `.${extension}`).join();
      const files = await run({ browser, sessionId }, chooseFiles, accept);
      const { result } = await browser.send<{ result: { value?: RemoteObject }[] }>(
        'Runtime.getProperties',
        { objectId: files.objectId, ownProperties: true },
        sessionId,
      );
      const ids = result.flatMap(({ value }) =>
        value?.className === 'File' ? value.objectId : [],
      );
      const found = ids.map((objectId) =>
        browser.send<{ path: string }>('DOM.getFileInfo', { objectId }, sessionId),
      );
      return (await Promise.all(found)).map(({ path }) => path);
    },

    saveFile: async (defaultName) => {
      const page = await shownPage();
      const { events, send } = page.browser;
      await send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
      const { value: url } = await run(page, addressOfNothing);
      const { promise: ended, resolve } = Promise.withResolvers<string | null>();
      let guid = '';
      const begin = (download: DownloadBegin) => {
        if (download.url === url) guid = download.guid;
      };
      const progress = (download: DownloadProgress) => {
        if (download.guid !== guid || download.state === 'inProgress') return;
        resolve(download.filePath ?? null);
      };
      events.on('Browser.downloadWillBegin', begin).on('Browser.downloadProgress', progress);
      page.browser.ended.then(() => resolve(null));
      try {
        await run(page, download, url, defaultName);
        const path = await ended;
        // Only the place was asked for: the caller writes the file.
        if (path !== null) rmSync(path, { force: true });
        return path;
      } finally {
        events.off('Browser.downloadWillBegin', begin).off('Browser.downloadProgress', progress);
      }
    },
  };
}

/** Runs the function in the page as if the user had clicked there: no dialog opens otherwise. */
async function run<Arguments extends unknown[]>(
  { browser, sessionId }: ShownPage,
  script: (...args: Arguments) => unknown,
  ...args: Arguments
): Promise<RemoteObject> {
  const { result, exceptionDetails } = await browser.send<{
    result: RemoteObject;
    exceptionDetails?: { text: string };
  }>(
    'Runtime.evaluate',
    {
      expression: `(${script})(...${JSON.stringify(args)})`,
      userGesture: true,
      awaitPromise: true,
    },
    sessionId,
  );
  if (exceptionDetails) throw new Error(`The dialog could not be shown: ${exceptionDetails.text}`);
  return result;
}

// These run in the page, where nothing else of this module exists.

function chooseFiles(accept: string): Promise<File[]> {
  const input = document.createElement('input');
  Object.assign(input, { type: 'file', multiple: true, hidden: true, accept });
  document.body.append(input);
  return new Promise<File[]>((resolve) => {
    input.onchange = () => resolve([...(input.files ?? [])]);
    input.oncancel = () => resolve([]);
    input.click();
  }).finally(() => input.remove());
}

function addressOfNothing(): string {
  return URL.createObjectURL(new Blob([' ']));
}

function download(href: unknown, name: string): void {
  Object.assign(document.createElement('a'), { href, download: name }).click();
}
