/** Dates, numbers and ages have one look: only the kit's formatters know how the user's locale writes them. */

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

const FORMATTERS = path.join('ui', 'formatters.ts');
const OWN_FORMAT = /\bIntl\.|\.toLocale\w*\(/;

type OwnFormat = { file: string; line: number };

export function ownFormats(renderer: string): OwnFormat[] {
  return readdirSync(renderer, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.tsx?$/.test(file) && file !== FORMATTERS)
    .flatMap((file) =>
      readFileSync(path.join(renderer, file), 'utf8')
        .split('\n')
        .flatMap((text, index) => (OWN_FORMAT.test(text) ? [{ file, line: index + 1 }] : [])),
    );
}
