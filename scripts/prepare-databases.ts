/** Makes the databases that new ones are copied from. */

import { prepareDataFolder } from '#server/database/data-folder.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';
import { loadServiceSchema } from '#service/schema.ts';

await prepareDataFolder(loadLocalSchema());
await prepareDataFolder(loadServiceSchema());
