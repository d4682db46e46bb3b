/** What the owner is aiming at, has promised, and has to spend. */

import {
  COMMITMENT_STATUSES,
  type CommitmentChanges,
  type CostChanges,
  GOAL_METRICS,
  GOAL_STATUSES,
  type GoalChanges,
  type ledgerRoutes,
} from '#common/api/ledger.ts';
import { parseDay } from '#common/days.ts';
import type { Handler } from '#server/api/area.ts';
import {
  isAppOfSeat,
  isReadableBySeat,
  ownerOf,
  profileText,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import * as commitments from '../ledger/commitments.ts';
import * as finance from '../ledger/finance.ts';
import { computeGoalPace } from '../ledger/goal-pace.ts';
import * as goals from '../ledger/goals.ts';
import { loadPresentEconomics } from '../ledger/runway.ts';

const refuse = (c: ServerContext, message: string) => error(c, 'INVALID_PARAM', message, 400);
const notFound = (c: ServerContext, what: string) =>
  error(c, 'NOT_FOUND', `${what} not found`, 404);

/** A number however it is written; an empty text counts as 0. */
const numberIn = (value: unknown): number | null =>
  Number.isFinite(Number(value ?? Number.NaN)) ? Number(value) : null;

const dayIn = (value: unknown): string | null => parseDay(profileText(value) ?? '');

const oneOf = <Value>(values: readonly Value[], value: unknown): Value | undefined =>
  values.find((one) => one === value);

export const listGoals: Handler<typeof ledgerRoutes.listGoals> = async (c, given) => {
  const status = oneOf(GOAL_STATUSES, given.status);
  const listed = await goals.listGoals(ownerOf(c), { appId: profileText(given.appId), status });
  const readable = listed.filter(({ appId }) => isReadableBySeat(c, appId));
  return ok(c, { goals: readable.map((goal) => ({ ...goal, pace: computeGoalPace(goal) })) });
};

const TAKEN = 'Failed to create goal (a matching active goal may already exist)';

export const createGoal: Handler<typeof ledgerRoutes.createGoal> = async (c, given) => {
  const scope = given.scope === 'portfolio' ? 'portfolio' : 'app';
  const appId = scope === 'app' ? profileText(given.appId) : null;
  if (scope === 'app' && !appId) return refuseMissing(c, 'appId is required for app-scoped goals');
  const metric = oneOf(GOAL_METRICS, given.metric);
  if (!metric) return refuse(c, `metric must be one of ${GOAL_METRICS.join(', ')}`);
  const targetValue = numberIn(given.targetValue);
  if (targetValue === null) return refuse(c, 'targetValue must be a number');
  const deadline = dayIn(given.deadline);
  if (!deadline) return refuse(c, 'deadline must be a valid date (YYYY-MM-DD)');
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const goal = await goals.createGoal({
    ownerEmail: ownerOf(c),
    scope,
    appId,
    label: profileText(given.label, 120),
    metric,
    targetValue,
    baselineValue: numberIn(given.baselineValue),
    deadline,
  });
  return goal ? ok(c, { goal }, 201) : error(c, 'DB_ERROR', TAKEN, 409);
};

export const updateGoal: Handler<typeof ledgerRoutes.updateGoal> = async (c, given) => {
  const { label, baselineValue, currentValue } = given;
  const targetValue = numberIn(given.targetValue);
  const deadline = dayIn(given.deadline);
  const changes: GoalChanges = {
    ...(label !== undefined && { label: profileText(label, 120) }),
    ...(targetValue !== null && { targetValue }),
    ...(baselineValue !== undefined && { baselineValue: numberIn(baselineValue) }),
    ...(currentValue !== undefined && { currentValue: numberIn(currentValue) }),
    ...(deadline && { deadline }),
    status: oneOf(GOAL_STATUSES, given.status),
  };
  const id = String(given.id);
  const ownerEmail = ownerOf(c);
  if (!(await isOfSeat(c, id, () => goals.listGoals(ownerEmail)))) return notFound(c, 'goal');
  const goal = await goals.updateGoal(id, ownerEmail, changes);
  if (goal === 'taken') {
    return error(c, 'DB_ERROR', 'There is an active goal for this metric already', 409);
  }
  return goal ? ok(c, { goal }) : notFound(c, 'goal');
};

/** Whoever has some apps only changes their rows: the others don't exist for them. */
async function isOfSeat(
  c: ServerContext,
  id: string,
  list: () => Promise<readonly { id: string; appId: string | null }[]>,
): Promise<boolean> {
  if (isAppOfSeat(c, null)) return true;
  const row = (await list()).find((one) => one.id === id);
  return row !== undefined && isAppOfSeat(c, row.appId);
}

export const archiveGoal: Handler<typeof ledgerRoutes.archiveGoal> = async (c, given) => {
  const [id, ownerEmail] = [String(given.id), ownerOf(c)];
  if (!(await isOfSeat(c, id, () => goals.listGoals(ownerEmail)))) return notFound(c, 'goal');
  await goals.updateGoal(id, ownerEmail, { status: 'archived' });
  return ok(c, { id, status: 'archived' });
};

export const listCommitments: Handler<typeof ledgerRoutes.listCommitments> = async (c, given) => {
  const status = oneOf(COMMITMENT_STATUSES, given.status);
  const appId = profileText(given.appId);
  const listed = await commitments.listCommitments(ownerOf(c), { appId, status });
  return ok(c, { commitments: listed.filter((one) => isReadableBySeat(c, one.appId)) });
};

const BAD_DUE_DATE = 'dueAt must be a valid date (YYYY-MM-DD)';

export const createCommitment: Handler<typeof ledgerRoutes.createCommitment> = async (c, given) => {
  const body = profileText(given.body);
  if (!body) return refuseMissing(c, 'body is required');
  const dueAt = dayIn(given.dueAt);
  if (given.dueAt && !dueAt) return refuse(c, BAD_DUE_DATE);
  const appId = profileText(given.appId);
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const commitment = await commitments.createCommitment({
    ownerEmail: ownerOf(c),
    appId,
    body,
    source: given.source === 'briefing' ? 'briefing' : 'manual',
    dueAt,
  });
  return ok(c, { commitment }, 201);
};

export const updateCommitment: Handler<typeof ledgerRoutes.updateCommitment> = async (c, given) => {
  const dueAt = dayIn(given.dueAt);
  if (given.dueAt && !dueAt) return refuse(c, BAD_DUE_DATE);
  const body = profileText(given.body);
  const changes: CommitmentChanges = {
    ...(body && { body }),
    ...(given.dueAt !== undefined && { dueAt }),
    status: oneOf(COMMITMENT_STATUSES, given.status),
  };
  const [id, ownerEmail] = [String(given.id), ownerOf(c)];
  const isKnown = await isOfSeat(c, id, () => commitments.listCommitments(ownerEmail));
  const commitment = isKnown && (await commitments.updateCommitment(id, ownerEmail, changes));
  return commitment ? ok(c, { commitment }) : notFound(c, 'commitment');
};

export const cancelCommitment: Handler<typeof ledgerRoutes.cancelCommitment> = async (c, given) => {
  const [id, ownerEmail] = [String(given.id), ownerOf(c)];
  if (!(await isOfSeat(c, id, () => commitments.listCommitments(ownerEmail)))) {
    return notFound(c, 'commitment');
  }
  await commitments.updateCommitment(id, ownerEmail, { status: 'cancelled' });
  return ok(c, { id, status: 'cancelled' });
};

/** The company's money is no matter of whoever has some of its apps only. */
export const getFinance: Handler<typeof ledgerRoutes.getFinance> = async (c) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const ownerEmail = ownerOf(c);
  const [stored, costs, economics] = await Promise.all([
    finance.getFinance(ownerEmail),
    finance.listCosts(ownerEmail),
    loadPresentEconomics(ownerEmail),
  ]);
  return ok(c, { finance: stored, costs, economics });
};

export const updateFinance: Handler<typeof ledgerRoutes.updateFinance> = async (
  c,
  { cashOnHand, currency },
) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const amount = numberIn(cashOnHand);
  if (amount === null && (cashOnHand ?? null) !== null) {
    return refuse(c, 'cashOnHand must be a number');
  }
  const stored = await finance.upsertFinance(ownerOf(c), {
    ...(cashOnHand !== undefined && { cashOnHand: amount }),
    ...(currency !== undefined && { currency: profileText(currency, 8) }),
  });
  return ok(c, { finance: stored });
};

export const createCost: Handler<typeof ledgerRoutes.createCost> = async (c, given) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const label = profileText(given.label);
  if (!label) return refuseMissing(c, 'label is required');
  const monthlyAmount = numberIn(given.monthlyAmount);
  if (monthlyAmount === null) return refuse(c, 'monthlyAmount must be a number');
  const cost = await finance.createCost({
    ownerEmail: ownerOf(c),
    label,
    monthlyAmount,
    currency: profileText(given.currency, 8) ?? undefined,
    category: profileText(given.category, 60),
    appId: profileText(given.appId),
  });
  return ok(c, { cost }, 201);
};

export const updateCost: Handler<typeof ledgerRoutes.updateCost> = async (c, given) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const { category, active, appId } = given;
  const label = profileText(given.label);
  const monthlyAmount = numberIn(given.monthlyAmount);
  const changes: CostChanges = {
    ...(label && { label }),
    ...(monthlyAmount !== null && { monthlyAmount }),
    currency: profileText(given.currency, 8) ?? undefined,
    ...(category !== undefined && { category: profileText(category, 60) }),
    ...(active !== undefined && { active: Boolean(active) }),
    ...(appId !== undefined && { appId: profileText(appId) }),
  };
  const cost = await finance.updateCost(String(given.id), ownerOf(c), changes);
  return cost ? ok(c, { cost }) : notFound(c, 'cost');
};

export const deleteCost: Handler<typeof ledgerRoutes.deleteCost> = async (c, given) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const id = String(given.id);
  await finance.deleteCost(id, ownerOf(c));
  return ok(c, { id, deleted: true });
};
