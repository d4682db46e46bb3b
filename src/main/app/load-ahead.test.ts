import { execFileSync } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';

test('whatever the main process may need can be loaded before it does', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'load-ahead-'));
  const program = `
    const { loadAhead } = await import('./load-ahead.ts');
    const loaded = new Set();
    await loadAhead(import.meta.resolve('./services.ts'), loaded);
    console.log([...loaded].join(' '));
    process.exit();`;
  const loaded = execFileSync(process.execPath, ['--input-type=module', '-e', program], {
    cwd: import.meta.dirname,
    encoding: 'utf8',
    env: { ...process.env, HOME: folder, ORVANTA_USER_DATA: folder },
  });
  // Imported by the first request for it.
  expect(loaded).toContain('main/lookups/keyword-tracker.ts');
});
