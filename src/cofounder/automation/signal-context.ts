/** An app's signals as the agent reads them, so that it neither asks twice nor calls old news new. */

import { SIGNAL_SEVERITIES } from '#common/api/signals.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { cutText } from '#common/short-text.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import { episodeOf } from './signal-episodes.ts';
import { type CofounderSignal, rowToSignal, severityAtLeast } from './signals.ts';

type SignalsForContext = { unresolved: CofounderSignal[]; resolved: CofounderSignal[] };

const RESOLVED_DAYS = 14;

/** Of what nobody has explained yet, only as much as the owner wants to hear of. */
export async function listSignalsForContext(
  ownerEmail: string,
  appId: string,
  wanted: Pick<CofounderPreferences, 'proactiveMode' | 'minSignalSeverity'>,
): Promise<SignalsForContext> {
  const severities = SIGNAL_SEVERITIES.filter(
    (severity) =>
      wanted.proactiveMode !== 'off' && severityAtLeast(severity, wanted.minSignalSeverity),
  );
  const ofApp = () =>
    supabase.from('cofounder_signals').select().eq('owner_email', ownerEmail).eq('app_id', appId);
  const [unresolved, resolved] = await Promise.all([
    ofApp()
      .in('status', ['open', 'triggered'])
      .in('severity', severities)
      .order('created_at', { ascending: false })
      .limit(10),
    ofApp()
      .in('status', ['resolved', 'dismissed'])
      .gte('resolved_at', timeDaysAgo(RESOLVED_DAYS))
      .not('resolution_note', 'is', null)
      .order('resolved_at', { ascending: false })
      .limit(6),
  ]);
  return {
    unresolved: unresolved.data.map(rowToSignal),
    resolved: resolved.data.map(rowToSignal),
  };
}

/** Empty when there are none. */
export function formatSignalsForContext(
  { unresolved, resolved }: SignalsForContext,
  now = new Date(),
): string {
  if (unresolved.length + resolved.length === 0) return '';
  const lines = ['', '## Signals (alerts the system raised for this app)'];
  if (resolved.length > 0) {
    lines.push(
      'Explained / resolved — treat these causes as KNOWN facts, never call them undiagnosed:',
      ...resolved.map(
        (signal) =>
          `- ${signal.createdAt.slice(0, 10)} ${nameOf(signal)}: ${cutText(signal.summary, 140)} → ${signal.resolutionNote}`,
      ),
    );
  }
  if (unresolved.length > 0) {
    lines.push(
      'Still unresolved (age in days). If the owner has explained the cause elsewhere in this context, say so instead of asking again:',
      ...unresolved.map((signal) => unresolvedLine(signal, now)),
      AGE_RULE,
    );
  }
  return [...lines, ''].join('\n');
}

const nameOf = ({ kind, metricPath }: CofounderSignal) =>
  metricPath ? `${kind} (${metricPath})` : kind;

function unresolvedLine(signal: CofounderSignal, now: Date): string {
  const { severity, createdAt, summary } = signal;
  const age = Math.max(Math.floor((now.getTime() - Date.parse(createdAt)) / DAY_MS), 0);
  const label =
    age <= 2 ? 'recent — describe it, do not call it undiagnosed yet' : `unexplained for ${age}d`;
  const { days, since } = episodeOf(signal);
  const episode = days > 1 ? ` [sustained ${days} days since ${since}]` : '';
  return `- [${severity}] ${createdAt.slice(0, 10)} (${age}d, ${label}) ${nameOf(signal)}${episode}: ${cutText(summary, 160)}`;
}

const AGE_RULE =
  'Never write that something was flagged zero days ago ("0 days since I flagged it"); use the ages above. Say "undiagnosed" only of a signal that is marked unexplained for more than 2 days and that the owner has explained nowhere in this context. An event that is sustained over several days is one event: describe it once, with its start and its number of days.';
