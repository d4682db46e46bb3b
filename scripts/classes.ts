/**
 * Class names that people know from elsewhere and that this project's theme doesn't have, such as
 * `text-sm` or `bg-red-500`. Tailwind leaves them out without a word, and the screen just looks wrong.
 */

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { __unstable__loadDesignSystem as loadDesignSystem } from 'tailwindcss';

const tailwind = path.resolve(import.meta.dirname, '..', 'node_modules', 'tailwindcss');

/** Roles that other themes have, beside Tailwind's own palette and sizes. */
const FOREIGN_ROLES = `@import 'tailwindcss';
@theme {
  ${[
    'background',
    'accent',
    'accent-foreground',
    'card-foreground',
    'destructive-foreground',
    'input',
    'muted-foreground',
    'popover',
    'popover-foreground',
    'primary-foreground',
    'secondary',
    'secondary-foreground',
  ]
    .map((role) => `--color-${role}: #000;`)
    .join(' ')}
}`;

async function loadStylesheet(id: string, base: string) {
  // Fonts bring no class names.
  if (id !== 'tailwindcss' && !id.startsWith('.')) return { path: id, base, content: '' };
  const file = id === 'tailwindcss' ? path.join(tailwind, 'index.css') : path.join(base, id);
  return { path: file, base: path.dirname(file), content: readFileSync(file, 'utf8') };
}

type ForeignClass = { file: string; line: number; name: string };

export async function foreignClasses(renderer: string): Promise<ForeignClass[]> {
  const theme = readFileSync(path.join(renderer, 'theme.css'), 'utf8');
  const [own, foreign] = await Promise.all([
    loadDesignSystem(theme, { base: renderer, loadStylesheet }),
    loadDesignSystem(FOREIGN_ROLES, { base: renderer, loadStylesheet }),
  ]);
  const found = readdirSync(renderer, { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.tsx?$/.test(file))
    .flatMap((file) => hyphenatedWords(file, readFileSync(path.join(renderer, file), 'utf8')));
  const names = [...new Set(found.map((word) => word.name))];
  const isOwn = own.candidatesToCss(names);
  const unknown = names.filter((_, index) => isOwn[index] === null);
  const isForeign = foreign.candidatesToCss(unknown);
  const refused = new Set(unknown.filter((_, index) => isForeign[index] !== null));
  return found.filter((word) => refused.has(word.name));
}

/** Words inside quotes that could be class names. */
function hyphenatedWords(file: string, text: string): ForeignClass[] {
  return text
    .split('\n')
    .flatMap((content, index) =>
      [...content.matchAll(/(?<=['"`\s])[a-z][\w:/.[\]%-]*-[\w:/.[\]%-]+(?=['"`\s])/g)].map(
        ([name]) => ({ file, line: index + 1, name }),
      ),
    );
}
