/** Values for the text of an `or` filter, where commas, points and parentheses would mean something. */

export function quotedValue(value: string): string {
  return `"${value.replace(/["\\]/g, '\\$&')}"`;
}

/** Rows of the app, and those of no app, which hold for all. */
export function ofAppOrGlobal(appId: string): string {
  return `app_id.is.null,app_id.eq.${quotedValue(appId)}`;
}
