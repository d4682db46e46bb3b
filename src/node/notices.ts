/** Sentences that the user must see, from code that has no window: what was damaged, what was lost. */

const notices: string[] = [];

export function addNotice(sentence: string): void {
  notices.push(sentence);
}

/** Hands over what has gathered since the last call. */
export function takeNotices(): string[] {
  return notices.splice(0);
}
