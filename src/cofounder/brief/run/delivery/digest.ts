/** One message a channel about many apps, in place of a briefing each. */

import { z } from 'zod';
import type { ExternalAction } from '#common/action-schemas.ts';
import { getActionTitle } from '#common/action-types.ts';
import { counted } from '#common/counted.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import type { JobPayload } from '#server/jobs.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import {
  buildSummaryBlocks,
  postViaBot,
} from '../../../actions/executors/slack-webhook-notion/slack.ts';
import type { RunMarks } from '../../../automation/runs-of-today.ts';
import { PORTFOLIO } from '../../../messaging/brief-email-content.ts';
import { deliverCofounderBriefingEmail } from '../../../messaging/brief-email-delivery.ts';
import { pushActionsAwaitingApproval, pushBriefingsReady } from '../../../messaging/mobile-push.ts';
import { deliverCofounderBriefing } from '../../../messaging/telegram-delivery.ts';
import { ensureCofounderPreferences } from '../../../preferences/preferences.ts';
import { loadIntegrations, type OwnerIntegration } from '../actor/integrations.ts';
import { resolveSlackChannelId } from './slack.ts';

const Digest = z.object({ ownerEmail: z.string(), runIds: z.array(z.uuid()) });

const ALL_APPS = 'All apps';

type Message = { ownerEmail: string; headline: string; briefingMarkdown: string };

export const sendEmailDigest = digestBy('email', (message) =>
  deliverCofounderBriefingEmail({
    ...message,
    appId: PORTFOLIO,
    appName: ALL_APPS,
    cadenceLabel: 'Daily briefings',
  }),
);

export const sendTelegramDigest = digestBy('telegram', ({ headline, ...message }, { config }) =>
  deliverCofounderBriefing({
    ...message,
    chatId: trimmedText(config.chatId) ?? '',
    appName: ALL_APPS,
    reportId: '',
    heading: `${ALL_APPS}: ${headline}`,
  }),
);

export const sendSlackDigest = digestBy(
  'slack',
  async ({ ownerEmail, headline, briefingMarkdown }, integration) => {
    const channelId = await resolveSlackChannelId(ownerEmail, integration);
    if (!channelId) return { ok: false, error: 'No channel is chosen yet.' };
    const text = `${ALL_APPS}: ${headline}`;
    const blocks = buildSummaryBlocks(text, briefingMarkdown.replaceAll('**', '*'));
    const { botToken } = integration.credentials;
    const posted = await postViaBot(String(botToken), channelId, { text, blocks });
    return posted.success ? { ok: true } : { ok: false, error: posted.error };
  },
);

export async function sendPhoneDigest(payload: JobPayload): Promise<void> {
  const { ownerEmail, runIds } = Digest.parse(payload);
  const briefings = await loadBriefings(ownerEmail, runIds);
  const actions = briefings.flatMap(({ waiting }) => waiting);
  await pushBriefingsReady(ownerEmail, briefings.length, digestOf(briefings).headline);
  await pushActionsAwaitingApproval({ ownerEmail, appName: ALL_APPS, actions });
  await noteTold(runIds, 'phone');
}

function digestBy(
  channel: string,
  send: (
    message: Message,
    integration: OwnerIntegration,
  ) => Promise<{ ok: boolean; error?: string }>,
) {
  return async (payload: JobPayload): Promise<void> => {
    const { ownerEmail, runIds } = Digest.parse(payload);
    const prefs = await ensureCofounderPreferences(ownerEmail);
    const integrations = await loadIntegrations(ownerEmail, prefs.enabledIntegrations);
    const integration = integrations.find(({ provider }) => provider === channel);
    if (integration?.enabled) {
      const briefings = await loadBriefings(ownerEmail, runIds);
      const sent = await send({ ownerEmail, ...digestOf(briefings) }, integration);
      if (!sent.ok) throw new Error(sent.error);
    }
    await noteTold(runIds, channel);
  };
}

type Told = Pick<DailyReport, 'headline' | 'alerts'> & {
  appName: string;
  /** For the owner. */
  waiting: { id: string; title: string }[];
};

/** What is urgent stands first, then each app in a line. */
export function digestOf(briefings: readonly Told[]): Omit<Message, 'ownerEmail'> {
  const urgent = briefings.flatMap(({ appName, alerts = [] }) =>
    alerts
      .filter(({ isUrgent }) => isUrgent)
      .map(({ title, detail }) => `• **${appName}: ${title}.** ${detail}`),
  );
  const lines = briefings
    .toSorted((one, other) => one.appName.localeCompare(other.appName))
    .map(({ appName, headline }) =>
      headline.startsWith(appName) ? `• ${headline}` : `• **${appName}:** ${headline}`,
    );
  const waiting = briefings.flatMap((briefing) => briefing.waiting).length;
  const blocks = [
    waiting > 0 && `${counted(waiting, 'change')} ${waiting === 1 ? 'waits' : 'wait'} for you.`,
    urgent.length > 0 && ['**🚨 First of all**', ...urgent].join('\n'),
    ['**Your apps**', ...lines].join('\n'),
  ];
  return {
    headline:
      urgent.length > 0
        ? `${counted(urgent.length, 'urgent matter')} in ${briefings.length} briefings`
        : `${briefings.length} briefings, nothing urgent`,
    briefingMarkdown: blocks.filter(Boolean).join('\n\n'),
  };
}

const runsOf = (runIds: readonly string[]) =>
  supabase.from('cofounder_runs').select('id, app_id, started_at, metrics').in('id', runIds);

async function loadBriefings(ownerEmail: string, runIds: readonly string[]): Promise<Told[]> {
  const [{ data: runs }, apps] = await Promise.all([runsOf(runIds), loadOwnerApps(ownerEmail)]);
  const begun = runs.map(({ started_at: at }) => at).sort();
  const { data: reports } = await supabase
    .from('cofounder_reports')
    .select('id, app_id, report')
    .eq('owner_email', ownerEmail)
    .in(
      'app_id',
      runs.flatMap(({ app_id: appId }) => appId ?? []),
    )
    .gte('created_at', begun[0] ?? '')
    .order('created_at')
    .overrideTypes<{ report: DailyReport }>();
  const newest = [...new Map(reports.map((report) => [report.app_id, report])).values()];
  const { data: actions } = await supabase
    .from('cofounder_actions')
    .select('id, report_id, payload')
    .eq('status', 'proposed')
    .in(
      'report_id',
      newest.map(({ id }) => id),
    )
    .overrideTypes<{ payload: ExternalAction }>();
  return newest.map(({ id, app_id: appId, report: { headline, alerts } }) => ({
    appName: findOwnerApp(apps, appId ?? '')?.app_name ?? `App ${appId}`,
    headline,
    alerts,
    waiting: actions
      .filter(({ report_id: reportId }) => reportId === id)
      .map((action) => ({ id: action.id, title: getActionTitle(action.payload) })),
  }));
}

async function noteTold(runIds: readonly string[], channel: string): Promise<void> {
  const { data: runs } = await runsOf(runIds);
  for (const { id, metrics } of runs) {
    const marks = fieldsOf(metrics) as RunMarks;
    const told = [...(marks.told ?? []), channel];
    await supabase
      .from('cofounder_runs')
      .update({ metrics: { ...marks, told } })
      .eq('id', id);
  }
}
