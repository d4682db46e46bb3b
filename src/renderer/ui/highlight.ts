/**
 * Colours for code. Everything here loads when the first code block shows, each language with its
 * first block. The highlighter runs without WebAssembly, which the page's content policy forbids.
 */

import type { HighlighterCore, ThemedToken } from 'shiki/core';

const THEME = 'github-dark-default';

const LANGUAGE_ALIASES: Readonly<Record<string, string>> = {
  sh: 'bash',
  shell: 'bash',
  zsh: 'bash',
  env: 'dotenv',
  js: 'javascript',
  ts: 'typescript',
  yml: 'yaml',
  md: 'markdown',
};

let shared: Promise<HighlighterCore> | null = null;

function getHighlighter(): Promise<HighlighterCore> {
  shared ??= createHighlighter().catch((error) => {
    shared = null;
    throw error;
  });
  return shared;
}

async function createHighlighter(): Promise<HighlighterCore> {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }, theme] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'),
    import('shiki/themes/github-dark-default.mjs'),
  ]);
  return createHighlighterCore({
    themes: [theme.default],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
}

/** The code's lines in coloured pieces, or null for a language that isn't known. */
export async function highlight(code: string, language: string): Promise<ThemedToken[][] | null> {
  const lang = LANGUAGE_ALIASES[language] ?? language;
  const [highlighter, { bundledLanguages }] = await Promise.all([
    getHighlighter(),
    import('shiki/langs'),
  ]);
  if (!highlighter.getLoadedLanguages().includes(lang)) {
    if (!Object.hasOwn(bundledLanguages, lang)) return null;
    await highlighter.loadLanguage(bundledLanguages[lang as keyof typeof bundledLanguages]);
  }
  return highlighter.codeToTokensBase(code, { lang, theme: THEME });
}
