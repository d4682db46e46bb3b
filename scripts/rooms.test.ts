import { expect, test } from 'vitest';
import { roomBreaches } from './rooms.ts';

test.each([
  ['main/app/a.ts', `import { x } from '#node/x.ts';`, null],
  ['main/app/a.ts', `import { x } from './x.ts';`, null],
  ['main/a.ts', `import type { X } from '#renderer/x.ts';`, "imports '#renderer/x.ts'"],
  ['main/a.ts', `import {\n  x,\n} from '#cofounder/x.ts';`, "imports '#cofounder/x.ts'"],
  ['main/a.ts', `const x = await import('#worker/x.ts');`, "imports '#worker/x.ts'"],
  ['main/a.ts', `export * from '../cofounder/x.ts';`, 'use the # alias'],
  ['renderer/a.tsx', `import '#main/x.ts';`, "imports '#main/x.ts'"],
  ['renderer/app/a.ts', `import { x } from '#renderer/ui/x.ts';`, null],
  ['renderer/ui/a.ts', `import { type X } from '#renderer/app/x.ts';`, 'no other folder'],
  ['renderer/data/a.ts', `import type { X } from '../app/x.ts';`, 'only from ui'],
  ['renderer/new/a.ts', `import { x } from '#renderer/ui/x.ts';`, 'no place'],
  ['main/a.ts', `import { x } from './app/x.ts';`, 'no place'],
  ['cofounder/chat/a.ts', `import { x } from '../memory/x.ts';`, null],
  ['cofounder/memory/a.ts', `import { x } from '../chat/x.ts';`, 'only from models'],
  ['cofounder/api/a.ts', `import { x } from '../hosted/x.ts';`, 'only a hosted service'],
  ['cofounder/hosted/a.ts', `import { x } from '#integrations/hosted/x.ts';`, null],
  ['common/a.ts', `import { readFileSync } from 'node:fs';`, 'also runs in pages'],
  ['common/a.test.ts', `import { readFileSync } from 'node:fs';`, null],
  ['elsewhere/a.ts', '', 'no known room'],
])('%s with %s', (file, text, expected) => {
  const messages = roomBreaches(file, text).map((breach) => breach.message);
  if (expected === null) expect(messages).toEqual([]);
  else expect(messages.join()).toContain(expected);
});
