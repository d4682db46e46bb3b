import { cpSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { foreignClasses } from './classes.ts';

test('class names of other themes are found, the own ones and other words are not', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'classes-'));
  const renderer = path.resolve(import.meta.dirname, '..', 'src', 'renderer');
  try {
    cpSync(path.join(renderer, 'theme.css'), path.join(folder, 'theme.css'));
    cpSync(path.join(renderer, 'ui', 'styles'), path.join(folder, 'ui', 'styles'), {
      recursive: true,
    });
    writeFileSync(
      path.join(folder, 'screen.tsx'),
      `const tone = { bad: 'text-red-500' };
       <p className="text-muted hover:bg-card/50 rounded-md text-embedding-3 up-to-date" />;
       <p className={cx('text-label', quiet && 'text-muted-foreground')} />;`,
    );
    expect(await foreignClasses(folder)).toEqual([
      { file: 'screen.tsx', line: 1, name: 'text-red-500' },
      { file: 'screen.tsx', line: 2, name: 'rounded-md' },
      { file: 'screen.tsx', line: 3, name: 'text-muted-foreground' },
    ]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
