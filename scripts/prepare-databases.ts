/** Makes the databases that new ones are copied from. */

import { loadServiceSchema } from '#local-service/schema.ts';
import { prepareDataFolder } from '#server/database/data-folder.ts';
import { loadLocalSchema } from '#server/database/migrations.ts';

await prepareDataFolder(loadLocalSchema());
await prepareDataFolder(loadServiceSchema());
