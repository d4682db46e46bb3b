import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ExternalAction } from '#common/action-schemas.ts';
import { shouldAutoApproveAction } from '#common/auto-approval.ts';
import type { CofounderPreferences, PolicyRule } from '#common/cofounder-preferences.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import type { ActionProvider } from '../../../actions/executor-interface.ts';
import { PROVIDER_MAP } from '../../../actions/providers.ts';
import { evaluateActionPolicies } from '../../../preferences/policy-rules.ts';
import { mapPreferences } from '../../../preferences/preference-fields.ts';
import {
  withActionsThisRun,
  withDeliveryFailures,
  withoutAwaitingApprovalLines,
} from '../delivery/actions-this-run.ts';
import { RunLogger } from '../run-event-log.ts';
import { runActor } from './actor.ts';
import { checkedListingChange } from './listing-changes.ts';
import { deriveFirstName, firstNameFromFullName } from './owner-name.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya@lanternrow.example';
const execute = vi.fn<ActionProvider['execute']>();
const linear = PROVIDER_MAP.get('linear') as ActionProvider;

beforeEach(async () => {
  await clear();
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  execute.mockReset().mockResolvedValue({ success: true, externalId: 'LAN-7' });
  PROVIDER_MAP.set('linear', { execute });
  await client
    .from('cofounder_integrations')
    .insert({ owner_email: ownerEmail, provider: 'linear' });
});
afterEach(() => {
  PROVIDER_MAP.set('linear', linear);
});

const issue = (title: string): ExternalAction => ({
  type: 'linear_issue',
  title,
  description: 'It rings twice.',
});
const subtitle: ExternalAction = {
  type: 'asc_metadata_update',
  field: 'subtitle',
  locale: 'en-US',
  proposedValue: 'Tides and wind',
  rationale: 'People search for wind.',
};

async function act(proposed: ExternalAction[], prefs: Partial<CofounderPreferences> = {}) {
  const runId = crypto.randomUUID();
  const linearRow = { provider: 'linear', enabled: true, credentials: {}, config: {} };
  const briefingMarkdown = 'Good morning. I filed the Linear issue.';
  const acted = await runActor({
    runId,
    reportId: crypto.randomUUID(),
    ownerEmail,
    appId: '1',
    appName: 'Tides',
    country: 'us',
    report: { briefingMarkdown, proposedExternalActions: proposed } as DailyReport,
    prefs: { ...mapPreferences({}), ...prefs },
    integrations: [linearRow],
    listing: [],
    logger: new RunLogger(runId, ownerEmail),
  });
  return { ...acted, text: withActionsThisRun(briefingMarkdown, acted.outcomes) };
}

const rows = async () => {
  const { data } = await client
    .from('cofounder_actions')
    .select('id, status, fingerprint')
    .order('created_at');
  return data;
};

test('what can be carried out waits for the owner, once; everything else stays advice', async () => {
  const { actions, pending, text, result } = await act([issue('Fix the alarm'), subtitle]);
  expect(result).toMatchObject({ actionsProposed: 1, actionsApplied: 0 });
  expect(actions).toEqual([issue('Fix the alarm')]);
  expect(pending).toHaveLength(1);
  expect(text).toBe(
    'Good morning. I proposed a Linear issue (awaiting your approval).\n\n## ⚡ Actions this run\n- ⏳ Awaiting your approval — Fix the alarm',
  );
  expect(withoutAwaitingApprovalLines(text)).toMatch(/approval\)\.$/);
  const again = await act([issue('Fix the alarm')]);
  expect(again.result).toMatchObject({ actionsProposed: 0, skipped: [expect.any(String)] });
  expect(await rows()).toHaveLength(1);
});

test.each([
  ['approved', 0, 1, 'approved'],
  ['applied', 29, 1, 'applied'],
  ['applied', 31, 2, 'applied'],
  ['rejected', 3.9, 1, 'rejected'],
  ['rejected', 4.1, 2, 'rejected'],
  ['superseded', 0, 2, 'superseded'],
])(
  'a change that was %s %d days ago: %d rows, the first %s',
  async (status, days, count, first) => {
    await act([issue('Fix the alarm')]);
    const decided = new Date(Date.now() - days * 86_400_000).toISOString();
    await client
      .from('cofounder_actions')
      .update({
        status,
        reviewed_at: decided,
        created_at: new Date(Date.now() - 40 * 86_400_000).toISOString(),
        ...(status === 'applied' && { applied_at: decided, external_id: 'LAN-1' }),
      })
      .eq('status', 'proposed');
    await act([issue('Fix the alarm')]);
    const filed = await rows();
    expect(filed).toHaveLength(count);
    expect(filed[0]?.status).toBe(first);
  },
);

const rule = (effect: PolicyRule['effect'], keywords: string[] = []): PolicyRule => ({
  id: effect,
  label: effect,
  effect,
  actionTypes: [],
  keywords,
  enabled: true,
});

test.each<[string, Partial<CofounderPreferences>, string | undefined]>([
  ['by itself in write mode', { agentMode: 'write' }, '✅ Applied — Fix the alarm (LAN-7)'],
  ['never in read mode', { agentMode: 'read' }, '⏳ Awaiting'],
  [
    'not where a rule wants to be asked',
    { agentMode: 'write', policyRules: [rule('log'), rule('require_approval', ['alarm'])] },
    '⏳ Awaiting',
  ],
  ['not where a rule forbids it', { agentMode: 'write', policyRules: [rule('block')] }, undefined],
])('an issue is filed %s', async (_, prefs, line) => {
  const { text } = await act([issue('Fix the alarm')], { autopilotLevel: 2, ...prefs });
  const [, list] = text.split('## ⚡ Actions this run\n- ');
  if (line) expect(list).toContain(line);
  else expect([list, await rows()]).toEqual([undefined, []]);
  expect(execute).toHaveBeenCalledTimes(line?.includes('Applied') ? 1 : 0);
});

test('the strongest matching rule decides, and of equal ones the first', () => {
  const rules = [
    { ...rule('block'), enabled: false },
    { ...rule('block'), actionTypes: ['github_issue'] },
    rule('log'),
    { ...rule('require_approval', ['refund', 'alarm']), id: 'first' },
    rule('require_approval'),
  ];
  expect(evaluateActionPolicies(issue('Fix the alarms'), rules)?.id).toBe('first');
  expect(evaluateActionPolicies(issue('Fix it'), [])).toBeNull();
});

test.each([
  ['linear_issue', 0, ['linear_issue'], false],
  ['asa_keyword_bid_update', 4, ['asa_keyword_bid_update'], false],
  ['engineering_delegate', 4, [], false],
  ['engineering_delegate', 1, ['engineering_delegate'], true],
  ['linear_issue', 2, [], true],
  ['asc_metadata_update', 2, [], false],
  ['asc_metadata_update', 3, [], true],
  ['asc_review_reply', 4, [], false],
] as const)('%s at level %d with %j: %s', (type, autopilotLevel, autoApproveTypes, expected) => {
  const prefs = { autopilotLevel, autoApproveTypes: [...autoApproveTypes] };
  expect(shouldAutoApproveAction(prefs, type)).toBe(expected);
});

test('a new text comes with the one that it replaces, if the store takes it', () => {
  const texts = { title: 'Tides', description: null, keywords: null, promotionalText: null };
  const listing = [{ ...texts, locale: 'en-US', subtitle: 'Tides', whatsNew: null }];
  const change = (proposedValue: string, locale = 'en-US') =>
    checkedListingChange({ ...subtitle, proposedValue, locale } as ExternalAction, listing);
  expect(change('Tides and wind')).toMatchObject({ currentValue: 'Tides' });
  expect(change('Gezeiten', 'de-DE')).not.toHaveProperty('currentValue');
  expect([change('Tides'), change('x'.repeat(31))]).toEqual([null, null]);
});

test('a briefing ends with what happened, and with what could not be delivered', () => {
  const outcome = { type: 'linear_issue', title: 'A', status: 'applied' } as const;
  const told = withActionsThisRun('Linear issues filed.  ', [
    { ...outcome, externalId: 'draft:1', detail: 'Kept' },
  ]);
  expect(withDeliveryFailures(told, ['**Email briefing** — full'])).toBe(
    'Linear issues filed.\n\n## ⚡ Actions this run\n- 📝 Draft — A — Kept\n- ❌ **Email briefing** — full',
  );
  const quiet = withActionsThisRun('Fine. ', []);
  expect(quiet).toBe('Fine.');
  expect(withDeliveryFailures(quiet, ['full'])).toBe('Fine.\n\n## ⚡ Actions this run\n- ❌ full');
});

test.each([
  ['Maya Holm', null, 'Maya'],
  ["o'neil-smith Jo", null, "O'neil-smith"],
  ['Lantern Studio', null, ''],
  ['Tide Watch', 'Tidewatch Pro', ''],
  ['M. Holm', null, ''],
  [null, null, ''],
])('%s of %s is greeted as "%s"', (fullName, appName, expected) => {
  expect(firstNameFromFullName(fullName, appName)).toBe(expected);
});

test.each([
  ['maya.holm7@a.example', 'Maya'],
  ['support2@a.example', ''],
  ['m4ya@a.example', ''],
  ['xk2@privaterelay.appleid.com', ''],
])('%s is greeted as "%s"', (address, expected) => {
  expect(deriveFirstName(address)).toBe(expected);
});
