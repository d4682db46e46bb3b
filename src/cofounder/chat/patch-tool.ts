/** How an agent corrects what the owner has written: by a suggestion that the owner decides on. */

import { tool } from 'ai';
import { z } from 'zod';
import type { PatchOrigin } from '#common/api/knowledge-patches.ts';
import { APP_PATCH_FIELDS, COMPANY_PATCH_FIELDS } from '#common/company-profile.ts';
import { normalizeDocumentPath } from '../knowledge/document-defaults.ts';
import { proposePatch } from '../knowledge/patches.ts';
import { rights } from './tool-rights.ts';

type PatchToolContext = { ownerEmail: string; appId: string | null; origin: PatchOrigin };

const CONFIDENCE = 0.6;

const COMPANY_FIELDS = COMPANY_PATCH_FIELDS.join(', ');
const APP_FIELDS = APP_PATCH_FIELDS.join(', ');

const refusal = (error: string) => ({ ok: false, error });

export function buildPatchProposalTool({ ownerEmail, appId, origin }: PatchToolContext) {
  return {
    propose_context_patch: tool({
      metadata: rights({ writes: 'memory' }),
      description:
        'Proposes a correction to what the founder has written about the business: the company profile, the profile of this app, or a document. Call it when your context lacks or contradicts something that will still be true in six months, such as a market that is no longer served; never for metrics, rankings or plans of this week. Nothing changes until the founder approves.',
      inputSchema: z.object({
        target: z
          .enum(['company_profile', 'app_profile', 'document'])
          .describe(
            'company_profile holds for the whole company, app_profile for the app of this conversation; or a document of the library.',
          ),
        field: z
          .string()
          .optional()
          .describe(
            `Needed for the profiles. Of the company: ${COMPANY_FIELDS}. Of the app: ${APP_FIELDS}.`,
          ),
        path: z.string().optional().describe('Needed for a document: its exact path.'),
        section: z
          .string()
          .optional()
          .describe(
            'The exact text of the heading whose text is replaced. Much better than a whole document anew.',
          ),
        proposed_value: z
          .string()
          .optional()
          .describe(
            'The full text that takes the place of the present one, not a difference. For lists (markets, values, differentiators, jobs, weaknesses, rules) one entry a line.',
          ),
        rationale: z
          .string()
          .optional()
          .describe('One or two sentences: what you observed, and where.'),
      }),
      execute: async ({ target, field, path, section, proposed_value: value, rationale }) => {
        if (!value?.trim() || !rationale?.trim()) {
          return refusal(
            'proposed_value and rationale are both required. Call again with the full replacement text and a one-sentence reason.',
          );
        }
        const targetPath = path ? normalizeDocumentPath(path) : null;
        if (target === 'document' && !targetPath) {
          return refusal(`'${path ?? ''}' is not a valid document path.`);
        }
        const outcome = await proposePatch(ownerEmail, {
          targetType: target,
          appId: target === 'app_profile' ? appId : null,
          targetField: field || null,
          targetPath,
          targetSection: section || null,
          proposedValue: value,
          rationale,
          origin,
          confidence: CONFIDENCE,
        });
        switch (outcome.status) {
          case 'created':
            return {
              ok: true,
              patchId: outcome.patch.id,
              note: 'Queued for the founder to review. Mention it in your answer — do not assume it has been applied, and keep reasoning from the current context until it is.',
            };
          case 'duplicate':
            return {
              ok: true,
              patchId: outcome.patch.id,
              note: 'You have already proposed exactly this and it is still awaiting review. Do not propose it again.',
            };
          case 'no_change':
            return refusal('That is already what the field says. Nothing to propose.');
          case 'rejected':
            return refusal(outcome.reason);
        }
      },
    }),
  };
}
