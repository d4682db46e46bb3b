/** What the owner said they would do. */

import type { Commitment, CommitmentChanges, CommitmentStatus } from '#common/api/ledger.ts';
import { unlessRefused } from '#common/database.ts';
import { spanInWords } from '#common/day-span.ts';
import { addDays } from '#common/days.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';

const MAX_BODY_CHARS = 500;

const COLUMNS =
  'id, ownerEmail:owner_email, appId:app_id, body, source, status, dueAt:due_at, resolvedAt:resolved_at, createdAt:created_at, updatedAt:updated_at';

const commitments = () => supabase.from('cofounder_commitments');
const commitmentsOf = (ownerEmail: string) =>
  commitments().select(COLUMNS).eq('owner_email', ownerEmail).overrideTypes<Commitment>();

/** Newest first. */
export async function listCommitments(
  ownerEmail: string,
  { appId, status }: { appId?: string | null; status?: CommitmentStatus | undefined } = {},
): Promise<Commitment[]> {
  const listed = commitmentsOf(ownerEmail);
  if (appId) listed.eq('app_id', appId);
  if (status) listed.eq('status', status);
  const { data } = await listed.order('created_at', { ascending: false });
  return data;
}

/** Of the app and of none, or of all apps; those that are due soonest first. */
export async function listOpenCommitmentsForContext(
  ownerEmail: string,
  appId: string | null,
): Promise<Commitment[]> {
  const open = commitmentsOf(ownerEmail).eq('status', 'open');
  if (appId) open.or(ofAppOrGlobal(appId));
  const { data } = await open.order('due_at', { nullsFirst: false }).order('created_at');
  return data;
}

/** So often a briefing asks after what has no day of its own. */
const CHECK_IN_DAYS = 7;

/**
 * What a briefing reminds of, in the owner's own words: what is due by then, and each week what has no day.
 * Empty without any. What is about no single app stands in the briefing of one.
 */
export async function writeDueCommitments(
  ownerEmail: string,
  appId: string,
  {
    today,
    lastDay = addDays(today, -1),
    isFirstApp,
  }: {
    today: string;
    /** Of the briefing before: a week may end while the computer is off. */
    lastDay?: string | undefined;
    isFirstApp: boolean;
  },
): Promise<string> {
  const open = await listOpenCommitmentsForContext(ownerEmail, appId);
  const inWords = (day: string) => spanInWords({ from: day, to: day });
  const whenOf = ({ dueAt, createdAt }: Commitment): string | null => {
    const day = dueAt?.slice(0, 10);
    if (day) return day > today ? null : day === today ? 'due today' : `due since ${inWords(day)}`;
    const noted = createdAt.slice(0, 10);
    const weeksBy = (until: string) =>
      Math.floor((Date.parse(until) - Date.parse(noted)) / DAY_MS / CHECK_IN_DAYS);
    const isDue = weeksBy(today) > Math.max(weeksBy(lastDay), 0);
    return isDue ? `on your list since ${inWords(noted)}` : null;
  };
  const due = open.flatMap((commitment) => {
    const { body, appId: own } = commitment;
    const when = own || isFirstApp ? whenOf(commitment) : null;
    if (!when) return [];
    return `• ${body.replaceAll(/\s+/g, ' ')} (${when})`;
  });
  return due.length > 0 ? ['', '', '**📌 You said you would**', ...due].join('\n') : '';
}

export async function createCommitment(
  commitment: Pick<Commitment, 'ownerEmail' | 'appId' | 'body' | 'source' | 'dueAt'>,
): Promise<Commitment> {
  const { data } = await commitments()
    .insert({
      owner_email: commitment.ownerEmail,
      app_id: commitment.appId,
      body: cutText(commitment.body, MAX_BODY_CHARS),
      source: commitment.source,
      due_at: commitment.dueAt,
    })
    .select(COLUMNS)
    .overrideTypes<Commitment>()
    .single();
  return data;
}

/** Null when the owner has none with this id. */
export async function updateCommitment(
  id: string,
  ownerEmail: string,
  { body, dueAt, status }: CommitmentChanges,
): Promise<Commitment | null> {
  const now = new Date().toISOString();
  const change = commitments()
    .update({
      ...(body !== undefined && { body: cutText(body, MAX_BODY_CHARS) }),
      ...(dueAt !== undefined && { due_at: dueAt }),
      ...(status && { status, resolved_at: status === 'open' ? null : now }),
      updated_at: now,
    })
    .eq('id', id)
    .eq('owner_email', ownerEmail)
    .select(COLUMNS)
    .overrideTypes<Commitment>()
    .maybeSingle();
  return (await unlessRefused('no such value', change))?.data ?? null;
}
