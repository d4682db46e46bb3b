/** Makes the databases that new ones are copied from. */

import { prepareDataFolder } from '#server/database/data-folder.ts';
import { loadHostedSchema, loadLocalSchema } from '#server/database/migrations.ts';

await prepareDataFolder(loadLocalSchema());
await prepareDataFolder(loadHostedSchema());
