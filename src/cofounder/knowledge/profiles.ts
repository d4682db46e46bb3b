/** What the owner says about the company, and about each app. */

import {
  APP_PATCH_FIELDS,
  type AppField,
  type AppProfile,
  COMPANY_PATCH_FIELDS,
  type CompanyField,
  type CompanyProfile,
  type FieldValues,
  isListField,
  type ProfileField,
  type ProfileRecord,
  type ProfileSource,
} from '#common/company-profile.ts';
import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';

export type CompanyContext = { company: CompanyProfile | null; app: AppProfile | null };

const columnOf = (field: ProfileField) =>
  field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

function fromRow<Field extends ProfileField>(
  row: LooseRecord,
  fields: readonly Field[],
): ProfileRecord & FieldValues<Field> {
  const values = fields.map((field) => {
    const stored = row[columnOf(field)];
    return [field, stored ?? (isListField(field) ? [] : null)];
  });
  return {
    ownerEmail: String(row.owner_email),
    ...(Object.fromEntries(values) as FieldValues<Field>),
    source: row.source === 'auto_draft' ? 'auto_draft' : 'user',
    confirmedAt: row.confirmed_at ? String(row.confirmed_at) : null,
    draftedFields: draftedIn(row, fields),
    createdAt: String(row.created_at),
    updatedAt: String(row.updated_at),
  };
}

/** Drafts of earlier versions don't tell their fields. */
const draftedIn = <Field extends ProfileField>(row: LooseRecord, fields: readonly Field[]) =>
  row.confirmed_at
    ? []
    : fields.filter((field) => !row.drafted_fields || asArray(row.drafted_fields).includes(field));

const toCompany = (row: LooseRecord): CompanyProfile => fromRow(row, COMPANY_PATCH_FIELDS);
const toApp = (row: LooseRecord): AppProfile => ({
  ...fromRow(row, APP_PATCH_FIELDS),
  appId: String(row.app_id),
});

const companyRows = () => supabase.from('cofounder_company_profile');
const appRows = () => supabase.from('cofounder_app_profile');

export async function getCompanyProfile(ownerEmail: string): Promise<CompanyProfile | null> {
  const { data } = await companyRows().select('*').eq('owner_email', ownerEmail).maybeSingle();
  return data && toCompany(data);
}

export async function getAppProfile(ownerEmail: string, appId: string): Promise<AppProfile | null> {
  const { data } = await appRows()
    .select('*')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .maybeSingle();
  return data && toApp(data);
}

/** Most recently updated first. */
export async function listAppProfiles(ownerEmail: string): Promise<AppProfile[]> {
  const { data } = await appRows()
    .select('*')
    .eq('owner_email', ownerEmail)
    .order('updated_at', { ascending: false });
  return data.map(toApp);
}

export async function loadCompanyContext(
  ownerEmail: string,
  appId: string | null,
): Promise<CompanyContext> {
  const [company, app] = await Promise.all([
    getCompanyProfile(ownerEmail),
    appId ? getAppProfile(ownerEmail, appId) : null,
  ]);
  return { company, app };
}

type WriteOptions = { source?: ProfileSource };

/** Writes the given fields only. */
export async function upsertCompanyProfile(
  ownerEmail: string,
  patch: Partial<FieldValues<CompanyField>>,
  { source = 'user' }: WriteOptions = {},
): Promise<CompanyProfile> {
  const known = await getCompanyProfile(ownerEmail);
  const { data } = await companyRows()
    .upsert(
      { owner_email: ownerEmail, ...columnsOf(patch, COMPANY_PATCH_FIELDS, source, known) },
      { onConflict: 'owner_email' },
    )
    .select()
    .single();
  return toCompany(data);
}

/** Writes the given fields only. */
export async function upsertAppProfile(
  ownerEmail: string,
  appId: string,
  patch: Partial<FieldValues<AppField>>,
  { source = 'user' }: WriteOptions = {},
): Promise<AppProfile> {
  const known = await getAppProfile(ownerEmail, appId);
  const columns = columnsOf(patch, APP_PATCH_FIELDS, source, known);
  const { data } = await appRows()
    .upsert(
      { owner_email: ownerEmail, app_id: appId, ...columns },
      { onConflict: 'owner_email,app_id' },
    )
    .select()
    .single();
  return toApp(data);
}

function columnsOf<Field extends ProfileField>(
  patch: Partial<Record<Field, unknown>>,
  fields: readonly Field[],
  source: ProfileSource,
  known: ProfileRecord | null,
): LooseRecord {
  const given = fields.filter((field) => patch[field] !== undefined);
  const values = given.map((field) => [
    columnOf(field),
    patch[field] ?? (isListField(field) ? [] : null),
  ]);
  const others = (known?.draftedFields ?? []).filter(
    (field) => !given.some((one) => one === field),
  );
  const drafted = source === 'user' ? others : [...others, ...given];
  return { ...Object.fromEntries(values), ...stampOf(source, drafted) };
}

/** What the owner's own words leave out stays a draft. */
function stampOf(writer: ProfileSource, drafted: readonly ProfileField[] = []) {
  const now = new Date().toISOString();
  const source = drafted.length > 0 ? 'auto_draft' : writer;
  const confirmed_at = source === 'user' ? now : null;
  return { source, confirmed_at, drafted_fields: [...drafted], updated_at: now };
}

/** The owner stands by what the draft says. */
export async function confirmCompanyProfile(ownerEmail: string): Promise<void> {
  await companyRows().update(stampOf('user')).eq('owner_email', ownerEmail);
}

export async function confirmAppProfile(ownerEmail: string, appId: string): Promise<void> {
  await appRows().update(stampOf('user')).eq('owner_email', ownerEmail).eq('app_id', appId);
}

/** Whether the profile says nothing that an agent could go by. */
export function isCompanyProfileEmpty(company: CompanyProfile | null): boolean {
  if (!company) return true;
  const { companyName, oneLiner, mission, icp, positioning, brandVoice } = company;
  const texts = [companyName, oneLiner, mission, icp, positioning, brandVoice];
  const lists = [company.constraints, company.differentiators, company.companyValues];
  return texts.every((text) => !text?.trim()) && lists.every((list) => list.length === 0);
}
