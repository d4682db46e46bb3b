/** Sentences that the user must see, from code that has no window: what was damaged, what was lost. */

const notices: string[] = [];
const listeners: (() => void)[] = [];

export function addNotice(sentence: string): void {
  if (notices.includes(sentence)) return;
  notices.push(sentence);
  for (const listener of listeners) listener();
}

/** Hands over what has gathered since the last call. */
export function takeNotices(): string[] {
  return notices.splice(0);
}

export function onNotice(listener: () => void): void {
  listeners.push(listener);
}
