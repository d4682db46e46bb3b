/**
 * What agents suggest to change in what the owner has written. It stays as it is until the owner applies
 * a suggestion, and what was written since is never replaced unseen.
 */

import type { KnowledgePatch, PatchStatus } from '#common/api/knowledge-patches.ts';
import {
  APP_PATCH_FIELDS,
  type AppField,
  COMPANY_PATCH_FIELDS,
  type CompanyField,
  profileFieldFromText,
  profileFieldToText,
  wordsOfField,
} from '#common/company-profile.ts';
import { type RowChanges, unlessRefused } from '#common/database.ts';
import { cutText } from '#common/short-text.ts';
import { withoutHidden } from '#common/visible-text.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';
import { sectionText, withSection } from './document-sections.ts';
import { writeDocument } from './document-writes.ts';
import { getDocument } from './documents.ts';
import {
  getAppProfile,
  getCompanyProfile,
  upsertAppProfile,
  upsertCompanyProfile,
} from './profiles.ts';

type PatchTarget = Pick<
  KnowledgePatch,
  'targetType' | 'appId' | 'targetField' | 'targetPath' | 'targetSection'
>;

export type PatchProposal = Pick<KnowledgePatch, 'targetType' | 'origin'> &
  Partial<Omit<PatchTarget, 'targetType'>> &
  Partial<Pick<KnowledgePatch, 'runId' | 'confidence' | 'operation' | 'evidence'>> & {
    proposedValue?: string | null;
    rationale?: string | null;
  };

type ProposalOutcome =
  | { status: 'created' | 'duplicate'; patch: KnowledgePatch }
  | { status: 'no_change' }
  | { status: 'rejected'; reason: string };

type ApplyOutcome =
  | { status: 'applied'; patch: KnowledgePatch }
  | { status: 'stale'; currentValue: string; patch: KnowledgePatch }
  | { status: 'failed'; reason: string };

/** So many suggestions a briefing tells of. */
const PATCHES_PER_BRIEF = 3;

const MAX_VALUE_CHARS = 4000;
const MAX_RATIONALE_CHARS = 600;
export const OPEN_PATCHES: readonly PatchStatus[] = ['pending', 'stale'];

const COLUMNS =
  'id, ownerEmail:owner_email, appId:app_id, targetType:target_type, targetField:target_field, targetPath:target_path, targetSection:target_section, currentValue:current_value, proposedValue:proposed_value, operation, rationale, origin, runId:run_id, status, confidence, evidence, surfacedAt:surfaced_at, reviewedAt:reviewed_at, createdAt:created_at, updatedAt:updated_at';

const patches = () => supabase.from('cofounder_knowledge_patches');

export async function proposePatch(
  ownerEmail: string,
  proposal: PatchProposal,
): Promise<ProposalOutcome> {
  const target: PatchTarget = {
    targetType: proposal.targetType,
    appId: proposal.appId ?? null,
    targetField: proposal.targetField ?? null,
    targetPath: proposal.targetPath ?? null,
    targetSection: proposal.targetSection ?? null,
  };
  const value = withoutHidden(proposal.proposedValue ?? '').trim();
  const rationale = proposal.rationale?.trim() ?? '';
  const reason = refusalOf(target, value, rationale);
  if (reason) return { status: 'rejected', reason };

  const { operation = 'replace' } = proposal;
  const current = await readTarget(ownerEmail, target);
  if (operation === 'replace' && current.trim() === value) return { status: 'no_change' };
  const open = await openPatchesFor(ownerEmail, target);
  const waiting = open.find((one) => one.status === 'pending' && one.proposedValue === value);
  if (waiting) return { status: 'duplicate', patch: waiting };

  const { data: patch } = await patches()
    .insert({
      owner_email: ownerEmail,
      ...columnsOf(target),
      current_value: current,
      proposed_value: value,
      operation,
      rationale: cutText(rationale, MAX_RATIONALE_CHARS),
      origin: proposal.origin,
      run_id: proposal.runId ?? null,
      confidence: proposal.confidence ?? 0.5,
      evidence: proposal.evidence ?? [],
    })
    .select(COLUMNS)
    .overrideTypes<KnowledgePatch>()
    .single();
  return { status: 'created', patch };
}

function refusalOf(target: PatchTarget, value: string, rationale: string): string | null {
  const { targetType, targetField, appId, targetPath } = target;
  if (targetType === 'company_profile') {
    if (!targetField) return 'targetField is required for a company_profile patch';
    if (!isCompanyField(targetField)) return `unknown company profile field '${targetField}'`;
  }
  if (targetType === 'app_profile') {
    if (!appId) return 'appId is required for an app_profile patch';
    if (!targetField) return 'targetField is required for an app_profile patch';
    if (!isAppField(targetField)) return `unknown app profile field '${targetField}'`;
  }
  if (targetType === 'document' && !targetPath)
    return 'targetPath is required for a document patch';
  if (!value) return 'proposedValue is empty';
  // Cut short, it would take the place of a whole text.
  if (value.length > MAX_VALUE_CHARS) {
    return `proposedValue is longer than ${MAX_VALUE_CHARS} characters; propose one section at a time`;
  }
  if (!rationale) return 'rationale is required';
  return isFitting(target, value) ? null : misfit(target, value);
}

const isCompanyField = (field: string | null): field is CompanyField =>
  COMPANY_PATCH_FIELDS.some((one) => one === field);
const isAppField = (field: string | null): field is AppField =>
  APP_PATCH_FIELDS.some((one) => one === field);

function isFitting({ targetField }: PatchTarget, text: string): boolean {
  const isField = isCompanyField(targetField) || isAppField(targetField);
  return !isField || profileFieldFromText(targetField, text) !== undefined;
}

const misfit = ({ targetField }: PatchTarget, value: string) =>
  `${targetField} can't be "${cutText(value, 60)}"`;

const columnsOf = (target: PatchTarget) => ({
  target_type: target.targetType,
  app_id: target.appId,
  target_field: target.targetField,
  target_path: target.targetPath,
  target_section: target.targetSection,
});

async function openPatchesFor(ownerEmail: string, target: PatchTarget): Promise<KnowledgePatch[]> {
  const { data } = await patches()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('target_type', target.targetType)
    .in('status', OPEN_PATCHES)
    .overrideTypes<KnowledgePatch>();
  return data.filter(
    (one) =>
      one.appId === target.appId &&
      one.targetField === target.targetField &&
      one.targetPath === target.targetPath &&
      one.targetSection === target.targetSection,
  );
}

/** What stands there now; empty also where there is no such document or heading yet. */
async function readTarget(ownerEmail: string, target: PatchTarget): Promise<string> {
  const { targetType, appId, targetField, targetPath, targetSection } = target;
  if (targetType === 'company_profile' && isCompanyField(targetField)) {
    return profileFieldToText(await getCompanyProfile(ownerEmail), targetField);
  }
  if (targetType === 'app_profile' && appId && isAppField(targetField)) {
    return profileFieldToText(await getAppProfile(ownerEmail, appId), targetField);
  }
  const document = targetPath ? await getDocument(ownerEmail, targetPath) : null;
  const content = document?.content ?? '';
  return targetSection ? (sectionText(content, targetSection) ?? '') : content;
}

/** As the owner's own edit; false for a path that can't be written. */
async function writeTarget(ownerEmail: string, target: PatchTarget, text: string) {
  const { targetType, appId, targetField, targetPath: path, targetSection } = target;
  if (targetType === 'company_profile' && isCompanyField(targetField)) {
    const value = profileFieldFromText(targetField, text);
    await upsertCompanyProfile(ownerEmail, { [targetField]: value });
    return true;
  }
  if (targetType === 'app_profile' && appId && isAppField(targetField)) {
    const value = profileFieldFromText(targetField, text);
    await upsertAppProfile(ownerEmail, appId, { [targetField]: value });
    return true;
  }
  if (!path) return false;
  const stored = targetSection ? await getDocument(ownerEmail, path) : null;
  const content = targetSection ? withSection(stored?.content ?? '', targetSection, text) : text;
  return (await writeDocument(ownerEmail, { path, content })) !== null;
}

export async function getPatch(ownerEmail: string, id: string): Promise<KnowledgePatch | null> {
  const read = patches()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .overrideTypes<KnowledgePatch>()
    .maybeSingle();
  return (await unlessRefused('no such value', read))?.data ?? null;
}

/** Newest first; with an app its own and the company's. */
export async function listPatches(
  ownerEmail: string,
  {
    status,
    appId,
    withinApps,
    limit = 50,
  }: {
    status?: PatchStatus | 'open';
    appId?: string | null;
    /** All of them when null. */
    withinApps?: readonly string[] | null;
    limit?: number;
  },
): Promise<KnowledgePatch[]> {
  const listed = patches()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .overrideTypes<KnowledgePatch>();
  if (status) listed.in('status', status === 'open' ? OPEN_PATCHES : [status]);
  if (appId) listed.or(ofAppOrGlobal(appId));
  if (withinApps) listed.or(ofAppOrGlobal(...withinApps));
  const { data } = await listed.order('created_at', { ascending: false }).limit(limit);
  return data;
}

export async function countPendingPatches(ownerEmail: string): Promise<number> {
  const { count } = await patches()
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .eq('status', 'pending');
  return count ?? 0;
}

/** Those that no briefing has told of yet, oldest first. */
export async function listUnsurfacedPatches(
  ownerEmail: string,
  appId: string,
): Promise<KnowledgePatch[]> {
  const { data } = await patches()
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('status', 'pending')
    .is('surfaced_at', null)
    .or(ofAppOrGlobal(appId))
    .order('created_at')
    .limit(PATCHES_PER_BRIEF)
    .overrideTypes<KnowledgePatch>();
  return data;
}

export async function markPatchesSurfaced(ids: readonly string[]): Promise<void> {
  await change(ids, { surfaced_at: new Date().toISOString() });
}

/** `overrideValue` is the owner's own version; `force` replaces what was written since. */
export async function applyPatch(
  ownerEmail: string,
  id: string,
  { overrideValue, force = false }: { overrideValue?: string | null; force?: boolean } = {},
): Promise<ApplyOutcome> {
  const failed = (reason: string): ApplyOutcome => ({ status: 'failed', reason });
  const patch = await getPatch(ownerEmail, id);
  if (!patch) return failed('patch not found');
  if (!OPEN_PATCHES.includes(patch.status)) return failed(`patch is already ${patch.status}`);

  const current = await readTarget(ownerEmail, patch);
  const isReplacing = patch.operation === 'replace';
  const wasChanged = patch.currentValue !== null && patch.currentValue.trim() !== current.trim();
  if (isReplacing && wasChanged && !force) {
    await change([id], { status: 'stale' });
    return { status: 'stale', currentValue: current, patch: { ...patch, status: 'stale' } };
  }
  const value = overrideValue?.trim() || patch.proposedValue.trim();
  if (!value) return failed('nothing to apply');
  const gap = patch.targetType === 'document' ? '\n\n' : '\n';
  const text = isReplacing || !current.trim() ? value : `${current.trimEnd()}${gap}${value}`;
  if (!isFitting(patch, text)) return failed(misfit(patch, text));
  if (!(await writeTarget(ownerEmail, patch, text))) return failed('write failed');

  const reviewed = { reviewed_at: new Date().toISOString() };
  const others = (await openPatchesFor(ownerEmail, patch)).filter((one) => one.id !== id);
  await change([id], { ...reviewed, status: 'applied' });
  await change(
    others.map((one) => one.id),
    { status: 'superseded' },
  );
  return {
    status: 'applied',
    patch: { ...patch, status: 'applied', reviewedAt: reviewed.reviewed_at },
  };
}

/** False when there is none, or when it was decided already. */
export async function rejectPatch(ownerEmail: string, id: string): Promise<boolean> {
  const time = new Date().toISOString();
  const rejection = patches()
    .update({ status: 'rejected', reviewed_at: time, updated_at: time })
    .eq('owner_email', ownerEmail)
    .eq('id', id)
    .in('status', OPEN_PATCHES)
    .select('id');
  const answer = await unlessRefused('no such value', rejection);
  return Boolean(answer?.data.length);
}

async function change(ids: readonly string[], columns: RowChanges<'cofounder_knowledge_patches'>) {
  if (ids.length === 0) return;
  await patches()
    .update({ ...columns, updated_at: new Date().toISOString() })
    .in('id', ids);
}

/** What it would change, in words. */
export function describePatchTarget(patch: PatchTarget): string {
  const { targetType, targetField, targetPath, targetSection } = patch;
  if (targetType === 'document') {
    if (!targetPath) return 'document';
    return targetSection ? `${targetPath} › ${targetSection}` : targetPath;
  }
  const whose = targetType === 'company_profile' ? 'Company' : 'App';
  return `${whose} profile · ${wordsOfField(targetField ?? '')}`;
}
