/**
 * The application's version and what it tells about its launches. Only a packaged application could
 * update itself or reports on its own; this one runs from its sources.
 */

import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { release } from 'node:os';
import path from 'node:path';
import type { UpdateStatus } from '#bridge/application.ts';
import type { HostedService } from '#bridge/hosted-service.ts';
import { userDataFolder } from '#node/folders.ts';
import { readPrivateFile, writePrivateFile } from '#node/private-files.ts';

export function getAppVersion(): string {
  const description = path.join(import.meta.dirname, '..', '..', 'package.json');
  return JSON.parse(readFileSync(description, 'utf8')).version;
}

export function checkForUpdatesManual(): UpdateStatus {
  return { state: 'unsupported', version: getAppVersion() };
}

export function installUpdate(): never {
  throw new Error('There is no update to install.');
}

/** Tells installations apart, and nothing about who uses them. */
export function getInstallId(file = path.join(userDataFolder(), 'install-id')): string {
  const saved = readPrivateFile(file)?.trim();
  if (saved) return saved;
  const id = randomUUID();
  try {
    writePrivateFile(file, id);
  } catch {
    // The next launch gets another id.
  }
  return id;
}

/** Nobody waits for it, and nobody misses it. */
export async function sendLaunchHeartbeat({ webApi }: Pick<HostedService, 'webApi'>) {
  if (process.env.ORVANTA_TELEMETRY_FORCE !== '1') return;
  const launch = {
    event: 'app_opened',
    installId: getInstallId(),
    version: getAppVersion(),
    platform: process.platform,
    arch: process.arch,
    osRelease: release(),
  };
  await fetch(new URL('/api/desktop/heartbeat', webApi), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(launch),
  }).catch(() => undefined);
}
