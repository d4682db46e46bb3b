/**
 * Types, lint, room rules, class names, formats and tests of the named folders (of everything when none is
 * named). `--fix` also formats them and mends what the linter can mend.
 *
 *   npm run check -- [--fix] [--no-tests] [folders or files…]
 */

import { spawn } from 'node:child_process';
import path from 'node:path';
import { errorMessage } from '#common/error-message.ts';
import { foreignClasses } from './classes.ts';
import { ownFormats } from './formats.ts';
import { checkRooms } from './rooms.ts';
import { updateSchemaTypes } from './schema-types.ts';

const root = path.resolve(import.meta.dirname, '..');
const options = process.argv.slice(2).filter((argument) => argument.startsWith('--'));
const places = process.argv
  .slice(2)
  .filter((argument) => !argument.startsWith('--'))
  .map((place) => path.relative(root, path.resolve(place)).replaceAll('\\', '/') || '.');
const isNamed = (file: string) =>
  places.length === 0 ||
  places.some((place) => place === '.' || file === place || file.startsWith(`${place}/`));

type Outcome = { name: string; ok: boolean; output: string };

function run(name: string, command: string, commandArguments: string[]): Promise<Outcome> {
  return new Promise((resolve) => {
    const child = spawn(path.join(root, 'node_modules', '.bin', command), commandArguments, {
      cwd: root,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    child.stdout.on('data', (text) => {
      output += text;
    });
    child.stderr.on('data', (text) => {
      output += text;
    });
    child.on('close', (code) => resolve({ name, ok: code === 0, output }));
  });
}

async function types(): Promise<Outcome> {
  try {
    await updateSchemaTypes();
  } catch (error) {
    return { name: 'types', ok: false, output: errorMessage(error) };
  }
  // Only what changed since the last check is looked at again.
  const remembered = path.join(root, '.cache', 'types.tsbuildinfo');
  const incremental = ['--incremental', '--tsBuildInfoFile', remembered];
  const outcome = await run('types', 'tsc', ['--pretty', 'false', ...incremental]);
  // A message's further lines are indented below its first.
  const messages = outcome.output.split(/\n(?=\S)/).filter((message) => {
    const file = /^(.+?)\(\d+,\d+\): /.exec(message)?.[1];
    return file ? isNamed(file) : message.trim() !== '';
  });
  return { name: 'types', ok: messages.length === 0, output: messages.join('\n') };
}

function rooms(): Outcome {
  const breaches = checkRooms(path.join(root, 'src')).filter((breach) =>
    isNamed(`src/${breach.file}`),
  );
  const output = breaches.map((b) => `src/${b.file}:${b.line} ${b.message}`).join('\n');
  return { name: 'rooms', ok: breaches.length === 0, output };
}

async function classes(): Promise<Outcome> {
  const renderer = path.join(root, 'src', 'renderer');
  const touchesPages =
    ['.', 'src'].some(isNamed) || places.some((p) => p.startsWith('src/renderer'));
  if (!touchesPages) return { name: 'classes', ok: true, output: '' };
  const output = (await foreignClasses(renderer))
    .filter((found) => isNamed(`src/renderer/${found.file}`))
    .map((f) => `src/renderer/${f.file}:${f.line} ${f.name} isn't in this theme: see theme.css`)
    .join('\n');
  return { name: 'classes', ok: output === '', output };
}

function formats(): Outcome {
  const output = ownFormats(path.join(root, 'src', 'renderer'))
    .filter(({ file }) => isNamed(`src/renderer/${file}`))
    .map(({ file, line }) => `src/renderer/${file}:${line} formats by itself: see ui/formatters.ts`)
    .join('\n');
  return { name: 'formats', ok: output === '', output };
}

const lintArguments = [
  'check',
  '--no-errors-on-unmatched',
  '--diagnostic-level=warn',
  '--error-on-warnings',
  '--max-diagnostics=40',
];
if (options.includes('--fix')) lintArguments.push('--write');
const lint = () => run('lint', 'biome', [...lintArguments, ...places]);
// End-to-end tests take their time, so they run only when they are named.
const projects = places.some((place) => place.startsWith('e2e')) ? [] : ['--project', 'unit'];
const tests = () => run('tests', 'vitest', ['run', ...projects, '--passWithNoTests', ...places]);

const checks = [types(), Promise.resolve(rooms()), lint(), classes(), Promise.resolve(formats())];
if (!options.includes('--no-tests')) checks.push(tests());
const outcomes = await Promise.all(checks);
for (const outcome of outcomes) {
  console.log(`${outcome.ok ? 'ok  ' : 'FAIL'} ${outcome.name}`);
  if (!outcome.ok || outcome.name === 'tests') console.log(outcome.output.trim());
}
process.exitCode = outcomes.every((outcome) => outcome.ok) ? 0 : 1;
