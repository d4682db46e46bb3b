/** Where the co-founder runs and keeps its data, as the user chose it. */

import path from 'node:path';
import type { CofounderRuntimeStatus } from '#bridge/cofounder.ts';
import { parseRecord } from '#common/parse-record.ts';
import { userDataFolder } from '#node/folders.ts';
import { addNotice } from '#node/notices.ts';
import { readPrivateFile, setDamagedFileAside, writePrivateFile } from '#node/private-files.ts';

export type CofounderLocalSettings = Pick<CofounderRuntimeStatus, 'mode' | 'storage'>;

const FILE = path.join(userDataFolder(), 'cofounder.json');

export function loadCofounderSettings(): CofounderLocalSettings {
  const text = readPrivateFile(FILE);
  const stored = parseRecord(text ?? '{}');
  if (!stored) {
    const copy = path.basename(setDamagedFileAside(FILE));
    addNotice(
      `The setting where your co-founder runs was damaged and is kept as ${copy}: it runs in the cloud until you choose again.`,
    );
  }
  return normalized(stored ?? {});
}

export function saveCofounderSettings(settings: CofounderLocalSettings): CofounderLocalSettings {
  const saved = normalized(settings);
  writePrivateFile(FILE, JSON.stringify(saved, null, 2));
  return saved;
}

const normalized = ({ mode, storage }: Partial<Record<'mode' | 'storage', unknown>>) =>
  ({
    mode: mode === 'local' ? 'local' : 'cloud',
    storage: storage === 'postgres' ? 'postgres' : 'embedded',
  }) satisfies CofounderLocalSettings;
