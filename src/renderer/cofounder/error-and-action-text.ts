/**
 * What the pages say of errors and actions. Errors of runs and integrations arrive as raw texts of many
 * services; a page shows a short sentence with advice first, and the raw text only on request.
 */

import { isDraftReference } from '#common/action-types.ts';
import type { ActionDecision, ExecutionResult } from '#common/api/actions.ts';
import { asRecord, type LooseRecord } from '#common/loose-values.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { clipText } from '#common/short-text.ts';
import { ApiError } from '#renderer/data/api/error.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';

export type FormattedCofounderError = {
  summary: string;
  detail?: string;
  /** The whole raw text. */
  technical: string;
};

const MAX_RAW_CHARS = 280;
const MAX_SUMMARY_CHARS = 160;

export function formatCofounderError(
  raw: string | null | undefined,
): FormattedCofounderError | null {
  const technical = raw?.trim();
  if (!technical) return null;
  const known = parseToolValidationError(technical) ?? parseProviderError(technical);
  if (known) return known;
  const isForMachines =
    technical.length > MAX_RAW_CHARS ||
    technical.includes('"code":') ||
    technical.includes('Type validation failed');
  if (!isForMachines) return { summary: clipText(technical, MAX_SUMMARY_CHARS), technical };
  return {
    summary: 'The run failed due to an internal agent error.',
    detail: 'You can open the run details for the full log, or try again.',
    technical,
  };
}

type ToolLabel = { doing: string; thing: string };

/** Tools whose own names say too little. */
const TOOL_LABELS: Readonly<Record<string, ToolLabel>> = {
  propose_action: { doing: 'proposing a change', thing: 'proposal' },
  write_document: { doing: 'writing a document', thing: 'document' },
  search_documents: { doing: 'searching your library', thing: 'search of your library' },
  search_knowledge: { doing: 'searching your saved sources', thing: 'search of your sources' },
};

function toolLabel(id: string): ToolLabel {
  const label = Object.hasOwn(TOOL_LABELS, id) ? TOOL_LABELS[id] : undefined;
  const name = id.replaceAll('_', ' ');
  return label ?? { doing: name, thing: name };
}

/** A model called a tool with arguments that the tool doesn't take. */
export function parseToolValidationError(raw: string): FormattedCofounderError | null {
  const technical = raw.trim();
  const call = /invalid arguments for tool ([^:]*):/i.exec(technical);
  if (!call) return null;
  const label = toolLabel(call[1]?.trim() || 'tool');
  const [summary, ...others] = parseValidationIssuesFromText(technical).flatMap(
    (issue) => formatValidationIssue(issue, label.doing) ?? [],
  );
  if (summary) {
    return { summary, ...(others.length > 0 && { detail: others.join(' ') }), technical };
  }
  if (!/type validation failed/i.test(technical)) return null;
  return {
    summary: `The agent hit a validation error while preparing a ${label.thing}.`,
    detail: 'This is usually temporary — try running again.',
    technical,
  };
}

type ValidationIssue = {
  code?: string;
  path?: (string | number)[];
  maximum?: number;
  minimum?: number;
  /** What kind of value was too big or too small; newer versions write `origin`. */
  type?: string;
  origin?: string;
  message?: string;
};

export function parseValidationIssuesFromText(raw: string): ValidationIssue[] {
  const list = /Error message:[^[]*(\[[\s\S]*)$/.exec(raw)?.[1];
  if (!list) return [];
  try {
    const issues: unknown = JSON.parse(list);
    return Array.isArray(issues) ? issues.filter((issue) => asRecord(issue) !== null) : [];
  } catch {
    // Cut off, or no list at all: then there are no issues to tell of.
    return [];
  }
}

export function formatValidationIssue(issue: ValidationIssue, doing?: string): string | null {
  const ending = issueEnding(issue);
  if (!ending) return null;
  const start = doing ? `While ${doing}, the` : 'The';
  return `${start} ${fieldName(issue.path)} ${ending}`;
}

function issueEnding({ code, maximum, minimum, type, origin, message = '' }: ValidationIssue) {
  switch (code) {
    case 'too_big':
      return maximum !== undefined && (type ?? origin) === 'string'
        ? `was too long (max ${maximum} characters). The agent will retry with a shorter note on the next run.`
        : 'exceeded the allowed size.';
    case 'too_small':
      return minimum === undefined ? 'was too small.' : `was too short (min ${minimum}).`;
    case 'invalid_type':
      return 'had an invalid value.';
    case 'invalid_enum_value':
    case 'invalid_value':
      return 'had an unsupported value.';
    default: {
      const words = message
        .replace(
          /String must contain at most (\d+) character\(s\)/i,
          'was too long (max $1 characters)',
        )
        .replace(
          /String must contain at least (\d+) character\(s\)/i,
          'was too short (min $1 characters)',
        );
      return words === message ? null : `${words}.`;
    }
  }
}

/** The innermost named field. */
function fieldName(path: ValidationIssue['path']): string {
  const name = path?.findLast((key) => typeof key === 'string');
  return name ? readable(String(name)) : 'input';
}

/** `proposedValue` and `proposed_value` as people write them. */
function readable(key: string): string {
  return key
    .replaceAll('_', ' ')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase();
}

type ProviderRule = { when: RegExp; summary: string; detail: string };

/** The first that fits says what happened. */
const PROVIDER_RULES: readonly ProviderRule[] = [
  // Its reason may name a number or a time-out, which the others would take for their own.
  {
    when: /^Your .+ API key is temporarily unavailable/,
    summary: "The model's provider couldn't be reached.",
    detail:
      'A scheduled briefing is tried again by itself. Check your connection if it stays away.',
  },
  {
    when: /^interrupted$/i,
    summary: 'The analysis was cut off when the co-founder stopped.',
    detail: 'A scheduled one starts again by itself; you can also run it now.',
  },
  {
    when: /lacks a permission/i,
    summary: 'The connected account lacks a permission for this.',
    detail: 'Allow it there, or connect an account that may do it, then retry.',
  },
  {
    when: /authentication failed|\b401\b|revoked/i,
    summary: 'An integration token expired or was revoked.',
    detail: 'Reconnect the provider under Settings → Integrations, then retry.',
  },
  {
    when: /missing owner or repo|no repo configured/i,
    summary: "GitHub repository isn't configured for this app.",
    detail: 'Pick a repo under Settings → Integrations → GitHub.',
  },
  {
    when: /no resource of type 'apps'/i,
    summary: "App Store Connect couldn't find that app.",
    detail: 'Check your ASC credentials and app binding in settings.',
  },
  {
    when: /rate limit|\b429\b/i,
    summary: 'A provider rate-limited the request.',
    detail: 'Wait a few minutes and run again.',
  },
  {
    when: /timeout|timed out/i,
    summary: 'The run took too long and was stopped.',
    detail: 'Try again — if it keeps happening, use a shorter analysis depth.',
  },
  {
    when: /^failed to fetch$|couldn't reach/i,
    summary: "Couldn't reach the co-founder service.",
    detail: 'Check your connection and try again.',
  },
];

/** Of a model's provider; the rules below are about other services. */
const MODEL_KEY_REFUSED = /^Your (.+) API key was rejected\b/;
const CREDIT_SPENT = /^Your account with .+? has no credit left\b/;

/** Each with its reason, which is a matter for the log. */
const ALL_REFUSED = /^All co-founder LLM providers failed: (.+)/s;
const UNPAID = /balance|credit|quota|billing/i;

export function parseModelFailure(raw: string): FormattedCofounderError | null {
  const technical = raw.trim();
  const tries = ALL_REFUSED.exec(technical)?.[1]?.split('; ');
  if (tries) {
    const [summary, detail] = tries.every((one) => UNPAID.test(one))
      ? ['None of your model providers has credit left.', 'Top one of them up, then try again.']
      : [
          'None of your model providers answered.',
          'Try again in a moment, or look at your keys under Settings → Models.',
        ];
    return { summary, detail, technical };
  }
  const spent = CREDIT_SPENT.exec(technical)?.[0];
  if (spent) return { summary: `${spent}.`, detail: 'Top it up, then try again.', technical };
  const provider = MODEL_KEY_REFUSED.exec(technical)?.[1];
  return provider
    ? {
        summary: `${provider} refused your API key.`,
        detail: 'Save another one under Settings → Models, then try again.',
        technical,
      }
    : null;
}

export function parseProviderError(raw: string): FormattedCofounderError | null {
  const technical = raw.trim();
  const modelFailure = parseModelFailure(technical);
  if (modelFailure) return modelFailure;
  const rule = PROVIDER_RULES.find(({ when }) => when.test(technical));
  return rule ? { summary: rule.summary, detail: rule.detail, technical } : null;
}

const AUTH_ERROR =
  /\b401\b|unauthor|forbidden|revoked|expired|reconnect|not connected|invalid[ _]token|authentication|no access token|missing apikey/i;

export const isAuthError = (text: string): boolean => AUTH_ERROR.test(text);

type ActionText = { action_type: string; payload?: object | null };

type MeasuredOutcome = { outcome: string; deltaPct?: number | null; metric?: string | null };

export type OutcomeChip = { label: string; tone: 'positive' | 'negative' | 'neutral' | 'pending' };

export function formatOutcomeChip(
  measured: MeasuredOutcome | null | undefined,
): OutcomeChip | null {
  if (!measured) return null;
  const { outcome, deltaPct, metric } = measured;
  const change = typeof deltaPct === 'number' ? ` ${deltaPct >= 0 ? '+' : ''}${deltaPct}%` : '';
  const effect = `${change}${metric ? ` ${metric}` : ''}`;
  switch (outcome) {
    case 'won':
      return { label: `✅ Worked${effect}`, tone: 'positive' };
    case 'lost':
      return { label: `❌ Underperformed${effect}`, tone: 'negative' };
    case 'neutral':
      return { label: '➖ No measurable change', tone: 'neutral' };
    case 'too_early':
      return { label: '⏳ Measuring…', tone: 'pending' };
    case 'inconclusive':
      return { label: '❔ Inconclusive', tone: 'neutral' };
    default:
      return null;
  }
}

/** What came of the owner's decision: of its reply, or of the failure that took the reply's place. */
export function describeReviewOutcome(
  decision: ActionDecision,
  reply: { executionResult?: ExecutionResult } | null,
  failure?: unknown,
): string {
  if (failure !== undefined) {
    // Without an answer it may have been carried out all the same.
    const isAnswered = failure instanceof ApiError;
    if (decision === 'approved' && !isAnswered) return OUTCOME_UNKNOWN;
    const message = getErrorMessage(failure);
    return message ? `Blocked: ${message}` : 'Blocked';
  }
  if (decision === 'rejected') return 'Skipped';
  const result = reply?.executionResult;
  if (result?.error?.startsWith(OUTCOME_UNKNOWN)) return result.error;
  if (result?.error) return `Blocked: ${result.error}`;
  if (result?.status !== 'applied') return 'Approved';
  if (result.detail && isDraftReference(result.externalId)) return result.detail;
  return result.detail ? `Done. ${result.detail}` : 'Done';
}

export type ActionSource = {
  label: string;
  id: string | null;
  profileImageUrl: string | null;
  isSpecialist: boolean;
};

/** Who proposed it: the co-founder itself, or one of its specialists. */
export function readActionSource({ payload }: Pick<ActionText, 'payload'>): ActionSource {
  const fields = (payload ?? {}) as LooseRecord;
  const text = (name: string) => (typeof fields[name] === 'string' && fields[name]) || null;
  const id = text('sourceAgentId');
  const label = text('sourceAgentTitle') ?? id;
  if (!label) return { label: 'Launchmate', id: null, profileImageUrl: null, isSpecialist: false };
  return { label, id, profileImageUrl: text('sourceAgentProfileImageUrl'), isSpecialist: true };
}
