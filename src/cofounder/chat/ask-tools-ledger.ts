/** What the owner tells the chat of their promises and their money. */

import { tool } from 'ai';
import { z } from 'zod';
import { parseDay } from '#common/days.ts';
import { sumsByCurrency } from '#common/figures.ts';
import { supabase } from '#server/database/client.ts';
import {
  createCommitment,
  listOpenCommitmentsForContext,
  updateCommitment,
} from '../ledger/commitments.ts';
import { createCost, getFinance, listCosts, upsertFinance } from '../ledger/finance.ts';
import { loadPresentEconomics } from '../ledger/runway.ts';
import { rights, WORD_FOR_WORD } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };

export function buildCommitmentTools({ ownerEmail, appId }: Context) {
  return {
    record_commitment: tool({
      metadata: rights({ writes: 'word', title: 'Note your promise', typed: ['body'] }),
      description:
        'Records what the owner says they will do, such as shipping a paywall test this week, so that you can follow up. Never for what you will do yourself.',
      inputSchema: z.object({
        body: z.string().describe(`As "I will …". ${WORD_FOR_WORD}`),
        dueAt: z
          .string()
          .optional()
          .describe(
            'YYYY-MM-DD, when the owner named a deadline, also as "Friday" or "this week".',
          ),
        general: z
          .boolean()
          .default(false)
          .describe('True unless it is about the current app alone.'),
      }),
      execute: async ({ body, dueAt: deadline, general }) => {
        const dueAt = deadline ? parseDay(deadline) : null;
        if (deadline && !dueAt) {
          return { saved: false, error: `dueAt must be a date as YYYY-MM-DD, not "${deadline}"` };
        }
        const commitment = await createCommitment({
          ownerEmail,
          appId: general ? null : appId,
          body,
          source: 'chat',
          dueAt,
        });
        return { saved: true, id: commitment.id, dueAt: commitment.dueAt };
      },
    }),

    list_commitments: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What the owner said they would do and has not resolved yet. Use it to follow up, and before you record the same again.',
      inputSchema: z.object({}),
      execute: async () => {
        const open = await listOpenCommitmentsForContext(ownerEmail, appId);
        return {
          commitments: open.map((one) => ({
            id: one.id,
            body: one.body,
            dueAt: one.dueAt,
            appScoped: one.appId !== null,
          })),
        };
      },
    }),

    resolve_commitment: tool({
      metadata: rights({ writes: 'memory' }),
      description:
        'Closes a commitment that the owner says is done, no longer matters, or was missed. list_commitments has the id.',
      inputSchema: z.object({ id: z.string(), status: z.enum(['done', 'cancelled', 'missed']) }),
      execute: async ({ id, status }) => {
        const commitment = await updateCommitment(id, ownerEmail, { status });
        return commitment
          ? { updated: true, status }
          : { updated: false, error: 'Commitment not found' };
      },
    }),
  };
}

const currency = z
  .string()
  .max(8)
  .optional()
  .describe('An ISO currency code; US dollars when left out.');

/** By the proceeds and ad costs that the last briefing knew: these aren't in the ledger. */
async function presentRunway(ownerEmail: string) {
  const present = await loadPresentEconomics(ownerEmail);
  if (!present) return null;
  const { monthlyBurnUsd, runwayMonths, cashOnHandUsd, from, to, notes } = present;
  return { monthlyBurnUsd, runwayMonths, cashOnHandUsd, from, to, notes };
}

export function buildFinanceTools({ ownerEmail, appId }: Context) {
  return {
    set_cash_on_hand: tool({
      metadata: rights({ writes: 'word', title: "Note the company's cash" }),
      description:
        "Records the company's present cash, its bank balance, when the owner states it. Runway is cash divided by monthly burn.",
      inputSchema: z.object({
        cashOnHand: z.number().describe('The present balance; 0 means out of cash.'),
        currency,
      }),
      execute: async (told) => {
        const stored = await upsertFinance(ownerEmail, told);
        return { saved: true, cashOnHand: stored.cashOnHand, currency: stored.currency };
      },
    }),

    add_monthly_cost: tool({
      metadata: rights({ writes: 'word', title: 'Note a monthly cost' }),
      description:
        'Adds a recurring monthly cost when the owner mentions one, such as a hosting bill. Burn, runway and the margins of apps are reckoned from these.',
      inputSchema: z.object({
        label: z.string().min(1).describe('What is paid for.'),
        monthlyAmount: z.number().describe('A month. Divide a yearly amount by 12 first.'),
        currency,
        appScoped: z.boolean().optional().describe('True only for a cost of the current app.'),
        category: z.string().max(60).optional().describe('Such as infra, tools or people.'),
      }),
      execute: async ({ appScoped = false, ...told }) => {
        const cost = await createCost({
          ...told,
          ownerEmail,
          appId: appScoped ? appId : null,
        });
        return {
          saved: true,
          id: cost.id,
          label: cost.label,
          monthlyAmount: cost.monthlyAmount,
          currency: cost.currency,
          appScoped,
        };
      },
    }),

    list_finance: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Cash, monthly costs, burn and runway: never divide cash by these costs alone. Use it before you add a cost that may be there already',
      inputSchema: z.object({}),
      execute: async () => {
        const [finance, costs, runway] = await Promise.all([
          getFinance(ownerEmail),
          listCosts(ownerEmail, { activeOnly: true }),
          presentRunway(ownerEmail),
        ]);
        return {
          cashOnHand: finance?.cashOnHand ?? null,
          currency: finance?.currency ?? 'USD',
          runway,
          monthlyCostsTotals: sumsByCurrency(
            costs.map((cost) => ({ amount: cost.monthlyAmount, currency: cost.currency })),
          ),
          costs: costs.map(({ appId: costAppId, ...cost }) => ({
            id: cost.id,
            label: cost.label,
            monthlyAmount: cost.monthlyAmount,
            currency: cost.currency,
            appScoped: costAppId !== null,
          })),
        };
      },
    }),

    set_finance_thresholds: tool({
      metadata: rights({
        writes: 'word',
        title: 'Change when you are warned about money',
        like: { method: 'PUT', path: '/cofounder/preferences' },
      }),
      description:
        'Sets when the owner is warned about money, as in "warn me if runway drops below six months".',
      inputSchema: z.object({
        runwayFloorMonths: z
          .number()
          .optional()
          .describe("Warns when the company's runway falls below so many months."),
        paybackCeilingMonths: z
          .number()
          .optional()
          .describe('Warns when it takes longer than so many months to earn back what users cost.'),
      }),
      execute: async ({ runwayFloorMonths, paybackCeilingMonths }) => {
        const thresholds = {
          ...(runwayFloorMonths !== undefined && { runway_floor_months: runwayFloorMonths }),
          ...(paybackCeilingMonths !== undefined && {
            payback_ceiling_months: paybackCeilingMonths,
          }),
        };
        if (Object.keys(thresholds).length === 0)
          return { updated: false, error: 'Nothing to set' };
        // An owner who never saved a setting has no row yet.
        await supabase
          .from('cofounder_preferences')
          .upsert({ owner_email: ownerEmail, ...thresholds }, { onConflict: 'owner_email' });
        return { updated: true, runwayFloorMonths, paybackCeilingMonths };
      },
    }),
  };
}
