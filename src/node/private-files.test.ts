import fs, { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { readPrivateFile, setDamagedFileAside, writePrivateFile } from './private-files.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'private-files-'));

test('a private file is replaced whole and readable by its owner alone', () => {
  const file = path.join(folder, 'deep', 'secret.json');
  expect(readPrivateFile(file)).toBeNull();
  writePrivateFile(file, 'one');
  writePrivateFile(file, 'two');
  expect(readPrivateFile(file)).toBe('two');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(readdirSync(path.dirname(file))).toEqual(['secret.json']);
});

test('a disk that takes only a part leaves the old file', () => {
  const file = path.join(folder, 'full', 'secret.json');
  writePrivateFile(file, 'old');
  const write = fs.writeSync as (...all: unknown[]) => number;
  const disk = vi.spyOn(fs, 'writeSync').mockImplementation(((...all: unknown[]) => {
    const [handle, bytes, offset] = all as [number, Uint8Array, number];
    if (offset === 0) return write(handle, bytes, 0, 2);
    throw new Error('ENOSPC: no space left on device');
  }) as typeof fs.writeSync);
  expect(() => writePrivateFile(file, 'newer')).toThrow('no space left');
  disk.mockRestore();
  expect(readPrivateFile(file)).toBe('old');
  expect(readdirSync(path.dirname(file))).toEqual(['secret.json']);
});

test('damaged files of one day are all kept', () => {
  const file = path.join(folder, 'settings.json');
  const day = new Date('2026-03-04T12:00:00Z');
  const kept = ['first', 'second'].map((content) => {
    writeFileSync(file, content);
    return setDamagedFileAside(file, day);
  });
  expect(kept.map((copy) => readFileSync(copy, 'utf8'))).toEqual(['first', 'second']);
  expect(kept[0]).toBe(`${file}.damaged-2026-03-04`);
});
