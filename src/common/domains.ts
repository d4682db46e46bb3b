/** Websites by their domains, however their addresses were written. */

/** Most people leave "https://" out. What stands before a port is a host. */
export const addressOf = (text: string): URL | null =>
  URL.parse(/^[a-z][a-z\d+.-]*:(?!\d)/i.test(text) ? text : `https://${text}`);

/** In lower case, without a leading "www."; null for what names no host. */
export function normalizeDomain(text: string | null | undefined): string | null {
  const typed = text?.trim();
  if (!typed) return null;
  const host = addressOf(typed)
    ?.hostname.toLowerCase()
    .replace(/\.$/, '')
    .replace(/^www\./, '');
  return host || null;
}

/** A website's subdomains are its own too. */
export const domainMatches = (domain: string, own: string): boolean =>
  domain === own || domain.endsWith(`.${own}`);
