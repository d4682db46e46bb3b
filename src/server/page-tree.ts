/** The elements of a page of the open web, which can stand in one another without end. */

import type { CheerioAPI } from 'cheerio/slim';

/** Deeper than any page needs. Reading takes time by its square, so what follows is left out. */
const MAX_DEPTH = 1000;

export async function loadPage(html: string): Promise<CheerioAPI> {
  // Loads for half a second, and few processes ever read a page.
  const [{ load }, { DomHandler, Parser }] = await Promise.all([
    import('cheerio/slim'),
    import('htmlparser2'),
  ]);
  class Page extends DomHandler {
    override onopentag(name: string, attributes: Record<string, string>): void {
      super.onopentag(name, attributes);
      if (this.tagStack.length > MAX_DEPTH) parser.pause();
    }
  }
  const page = new Page();
  const parser = new Parser(page);
  parser.end(html);
  return load(page.root);
}
