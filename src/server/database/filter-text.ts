/** Values for the text of an `or` filter, where commas, points and parentheses would mean something. */

export function quotedValue(value: string): string {
  return `"${value.replace(/["\\]/g, '\\$&')}"`;
}

/** Rows of these apps, and those of no app, which hold for all. */
export function ofAppOrGlobal(...appIds: readonly string[]): string {
  return ['app_id.is.null', ...appIds.map((id) => `app_id.eq.${quotedValue(id)}`)].join();
}
