import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { TASKS } from '#common/tasks.ts';
import { readConfig } from '#server/config/config.ts';
import { SCHEDULES } from './hosted-tasks.ts';

test('whoever runs the service finds all its settings, tasks and schedules on one page', () => {
  const settings: string[] = [];
  readConfig(
    new Proxy(
      {},
      {
        get: (_, name) => {
          settings.push(String(name));
        },
      },
    ),
  );
  const schedules = SCHEDULES.map(({ cron, task }) => `| \`${cron}\` | \`${task}\` |`);
  const page = readFileSync('docs/hosted-service.md', 'utf8');
  const names = [...settings, ...TASKS].map((name) => `\`${name}`);
  expect([...names, ...schedules].filter((text) => !page.includes(text))).toEqual([]);
});
