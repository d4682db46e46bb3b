/** The hosted table of the apps that an owner follows: one row a store build. */

import {
  type Database,
  type RowChanges,
  type TableName,
  type TableRow,
  unlessRefused,
} from '#common/database.ts';
import { dedupeUserAppsByProduct } from '#common/products.ts';

export type UserApp = {
  id: string;
  user_id: string;
  /** The App Store id; for any other app a number made when it was added. */
  app_id: number;
  /** The App Store id as text, or the Google Play package name. */
  store_app_id: string;
  /** Shared by the builds of one product. */
  product_group_id: string | null;
  app_name: string | null;
  app_icon_url: string | null;
  developer_name: string | null;
  bundle_id: string | null;
  subtitle: string | null;
  description: string | null;
  languages: string[];
  is_live: boolean;
  category: string | null;
  /** `ios` or `android`. */
  platform: string;
  cofounder_enabled: boolean;
  cofounder_individual_email: boolean;
  cofounder_individual_telegram: boolean;
  revenuecat_app_ids: string[];
  superwall_app_ids: string[];
  created_at: string;
};

/** What an add and a change have in common; a null clears its column. */
type AppDetails = {
  storeAppId?: string | null;
  productGroupId?: string | null;
  appName?: string | null;
  appIconUrl?: string | null;
  developerName?: string | null;
  bundleId?: string | null;
  subtitle?: string | null;
  description?: string | null;
  languages?: string[];
  isLive?: boolean;
  category?: string | null;
  platform?: string;
};

export type NewUserApp = AppDetails & { appId: number };

export type UserAppChange = AppDetails & { rowId?: string; newAppId?: number };

async function unlessListed<Answer>(write: PromiseLike<Answer>): Promise<Answer> {
  const answer = await unlessRefused('there already', write);
  if (!answer) throw new Error('This app is already in your list.');
  return answer;
}

const rowsOfOwner = (client: Database, userId: string) =>
  client.from('user_apps').select().eq('user_id', userId);

/** Oldest first. */
export async function listUserApps(client: Database, userId: string): Promise<UserApp[]> {
  const rows = rowsOfOwner(client, userId).order('created_at');
  return (await rows.overrideTypes<UserApp>()).data;
}

export async function getProductGroupApps(
  client: Database,
  productGroupId: string,
  { userId, ascending = true }: { userId?: string; ascending?: boolean } = {},
): Promise<UserApp[]> {
  const rows = client.from('user_apps').select().eq('product_group_id', productGroupId);
  const owned = userId === undefined ? rows : rows.eq('user_id', userId);
  const ordered = owned.order('created_at', { ascending });
  return (await ordered.overrideTypes<UserApp>()).data;
}

/** The apps' own rows and those of their products' other builds. */
export async function getProductGroupRowIds(
  client: Database,
  userId: string,
  rowIds: readonly string[],
): Promise<string[]> {
  const apps = await listUserApps(client, userId);
  const chosen = apps.filter(({ id }) => rowIds.includes(id));
  if (chosen.length === 0) throw new Error('App not found');
  const products = new Set(chosen.flatMap((app) => app.product_group_id ?? []));
  const isMeant = (app: UserApp) =>
    chosen.includes(app) || products.has(app.product_group_id ?? '');
  return apps.filter(isMeant).map(({ id }) => id);
}

export async function addUserApp(
  client: Database,
  userId: string,
  app: NewUserApp,
): Promise<UserApp> {
  const { productGroupId } = app;
  const row = {
    user_id: userId,
    app_id: app.appId,
    store_app_id: app.storeAppId ?? String(app.appId),
    app_name: app.appName ?? null,
    app_icon_url: app.appIconUrl ?? null,
    developer_name: app.developerName ?? null,
    bundle_id: app.bundleId ?? null,
    subtitle: app.subtitle ?? null,
    description: app.description ?? null,
    category: app.category ?? null,
    languages: app.languages ?? [],
    is_live: app.isLive ?? false,
    platform: app.platform ?? 'ios',
    ...(productGroupId && (await productSettings(client, userId, productGroupId))),
  };
  const added = client.from('user_apps').insert(row).select('*').overrideTypes<UserApp>();
  return (await unlessListed(added.single())).data;
}

/** A new build takes over how the co-founder and the revenue services treat its product. */
async function productSettings(client: Database, userId: string, productGroupId: string) {
  const group = await getProductGroupApps(client, productGroupId, { userId });
  const [product] = dedupeUserAppsByProduct(group);
  return {
    product_group_id: productGroupId,
    ...(product && {
      cofounder_enabled: product.cofounder_enabled ?? true,
      cofounder_individual_email: product.cofounder_individual_email ?? false,
      cofounder_individual_telegram: product.cofounder_individual_telegram ?? false,
      revenuecat_app_ids: product.revenuecat_app_ids ?? [],
      superwall_app_ids: product.superwall_app_ids ?? [],
    }),
  };
}

/**
 * Changes the row that `rowId`, else `appId` names. When it takes the id of another row of the owner,
 * that one takes over everything and the changed row goes.
 */
export async function updateUserApp(
  client: Database,
  userId: string,
  appId: number,
  change: UserAppChange,
): Promise<UserApp> {
  const rows = rowsOfOwner(client, userId);
  const found = change.rowId ? rows.eq('id', change.rowId) : rows.eq('app_id', appId);
  const [source] = (await found).data;
  if (!source) throw new Error('No matching app row found for update.');

  const { newAppId } = change;
  const taken =
    newAppId !== undefined && newAppId !== source.app_id
      ? (await rowsOfOwner(client, userId).eq('app_id', newAppId)).data[0]
      : undefined;
  if (!taken) return writeRow(client, userId, source.id, columnsOf(change));

  const columns = { ...columnsOf(change), is_live: change.isLive ?? true };
  const survivor = await writeRow(client, userId, taken.id, columns);
  await moveFiledRows(client, source.id, taken.id);
  await removeUserApp(client, userId, source.id);
  return survivor;
}

/** A member that is left out leaves its column as it is. */
function columnsOf(change: UserAppChange): RowChanges<'user_apps'> {
  const { newAppId, storeAppId } = change;
  const columns = {
    app_id: newAppId,
    store_app_id: storeAppId === undefined && newAppId ? String(newAppId) : storeAppId,
    product_group_id: change.productGroupId,
    app_name: change.appName,
    app_icon_url: change.appIconUrl,
    developer_name: change.developerName,
    bundle_id: change.bundleId,
    subtitle: change.subtitle,
    description: change.description,
    languages: change.languages,
    is_live: change.isLive,
    category: change.category,
    platform: change.platform,
  };
  const given = Object.entries(columns).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given);
}

async function writeRow(
  client: Database,
  userId: string,
  rowId: string,
  columns: RowChanges<'user_apps'>,
): Promise<UserApp> {
  const rows = client.from('user_apps').update(columns).eq('user_id', userId).eq('id', rowId);
  const written = rows.select('*').overrideTypes<UserApp>();
  const [row] = (await unlessListed(written)).data;
  if (!row) throw new Error('Update did not affect any rows. Check RLS policies on user_apps.');
  return row;
}

type FiledTable = {
  [Table in TableName]: 'user_app_id' extends keyof TableRow<Table> ? Table : never;
}[TableName];

/** Every table whose rows are filed under an app. */
const FILED_TABLES: Record<FiledTable, true> = {
  app_keyword_rankings: true,
  app_localizations: true,
  app_store_listings: true,
  app_timeline_events: true,
  app_versions: true,
  competitor_timeline_events: true,
  competitor_track_snapshots: true,
  localization_jobs: true,
  reports: true,
  seo_projects: true,
  user_app_competitors: true,
  user_tracked_keywords: true,
};

async function moveFiledRows(client: Database, fromId: string, toId: string): Promise<void> {
  for (const table of Object.keys(FILED_TABLES) as FiledTable[]) {
    const moveAll = client.from(table).update({ user_app_id: toId }).eq('user_app_id', fromId);
    if (await unlessRefused('there already', moveAll)) continue;
    const { data: filed } = await client.from(table).select('id').eq('user_app_id', fromId);
    for (const { id } of filed) {
      // Where the other app has an entry for the same thing, that one stays.
      const move = client.from(table).update({ user_app_id: toId }).eq('id', id);
      await unlessRefused('there already', move);
    }
  }
}

export async function removeUserApp(
  client: Database,
  userId: string,
  rowId: string,
): Promise<void> {
  const rows = client.from('user_apps').delete().eq('user_id', userId).eq('id', rowId);
  const { data: removed } = await rows.select('id');
  if (removed.length === 0) throw new Error('App not found');
}

export async function setCofounderEnabled(
  client: Database,
  userId: string,
  { rowIds, enabled }: { rowIds: readonly string[]; enabled: boolean },
): Promise<void> {
  await writeProducts(client, userId, rowIds, { cofounder_enabled: enabled });
}

export type IndividualDelivery = { individualEmail?: boolean; individualTelegram?: boolean };

export async function setCofounderIndividualDelivery(
  client: Database,
  userId: string,
  rowId: string,
  { individualEmail, individualTelegram }: IndividualDelivery,
): Promise<void> {
  const columns = {
    ...(individualEmail !== undefined && { cofounder_individual_email: individualEmail }),
    ...(individualTelegram !== undefined && { cofounder_individual_telegram: individualTelegram }),
  };
  if (Object.keys(columns).length > 0) await writeProducts(client, userId, [rowId], columns);
}

async function writeProducts(
  client: Database,
  userId: string,
  rowIds: readonly string[],
  columns: RowChanges<'user_apps'>,
): Promise<void> {
  const ids = await getProductGroupRowIds(client, userId, rowIds);
  const rows = client.from('user_apps').update(columns).eq('user_id', userId).in('id', ids);
  const { data: written } = await rows.select('id');
  // Viewers of a workspace read its apps.
  if (written.length === 0) throw new Error("You can't change this app.");
}
