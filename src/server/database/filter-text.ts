/** Values for the text of an `or` filter, where commas, points and parentheses would mean something. */

export function quotedValue(value: string): string {
  return `"${value.replace(/["\\]/g, '\\$&')}"`;
}

/** For `ilike`: texts that contain this one as it stands. */
export function containing(text: string): string {
  // An asterisk always means any text there, so it is looked for as any one character.
  return quotedValue(`*${text.replace(/[\\%_]/g, '\\$&').replaceAll('*', '_')}*`);
}

/** Rows of the app, and those of no app, which hold for all. */
export function ofAppOrGlobal(appId: string): string {
  return `app_id.is.null,app_id.eq.${quotedValue(appId)}`;
}
