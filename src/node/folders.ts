/** Where an instance keeps its files. `HOME` and `ORVANTA_USER_DATA` move them. */

import { homedir } from 'node:os';
import path from 'node:path';

/** Settings, the desktop database, secrets without a keychain, the browser profile. */
export function userDataFolder(): string {
  const chosen = process.env.ORVANTA_USER_DATA?.trim();
  if (chosen) return path.resolve(chosen);
  const home = homedir();
  if (process.platform === 'darwin') {
    return path.join(home, 'Library', 'Application Support', 'Orvanta Desktop');
  }
  if (process.platform === 'win32') {
    return path.join(
      process.env.APPDATA ?? path.join(home, 'AppData', 'Roaming'),
      'Orvanta Desktop',
    );
  }
  return path.join(process.env.XDG_CONFIG_HOME ?? path.join(home, '.config'), 'orvanta-desktop');
}

/** In the user-data folder: held by the application that runs there. */
export const INSTANCE_LOCK = 'instance.lock';

/** The connector's folder, which other programs of the user's find by its name. */
export function connectorFolder(): string {
  return path.join(homedir(), '.orvanta');
}
