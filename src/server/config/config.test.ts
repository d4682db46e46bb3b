import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { readConfig, validateConfig } from './config.ts';
import { loadEnvironmentFiles } from './environment-files.ts';

test('the file of the stage wins over .env.local, the environment and .env, in that order', () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'environment-'));
  const files = {
    '.env': 'A=plain\nB=plain\nC=plain\nD=plain',
    '.env.local': 'A=local\nB=local',
    '.env.staging.local': 'A=staging',
  };
  for (const [file, text] of Object.entries(files)) writeFileSync(path.join(folder, file), text);
  const environment = { APP_ENV: 'staging', A: 'set', B: 'set', C: 'set' };
  loadEnvironmentFiles(folder, environment);
  expect(environment).toMatchObject({ A: 'staging', B: 'local', C: 'set', D: 'plain' });
  const untouched = { A: 'set' };
  loadEnvironmentFiles(path.join(folder, 'missing'), untouched);
  expect(untouched).toEqual({ A: 'set' });
});

test('a missing database key stops a server, and empty settings leave features unconfigured', () => {
  const settings = readConfig({
    SUPABASE_URL: 'https://db.example',
    SUPABASE_SERVICE_ROLE_KEY: ' ',
  });
  expect(() => validateConfig(settings)).toThrow(
    'Missing SUPABASE_URL or SUPABASE_SERVICE_ROLE_KEY. Check .env',
  );
  expect(settings.llmPlatformKeys).toMatchObject({ openai: '', deepseek: '' });
  expect(settings.oauth.github.privateKey).toBe('');
});
