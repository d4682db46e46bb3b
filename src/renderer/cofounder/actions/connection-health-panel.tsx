/** Connections that stopped working; nothing at all when they work. */

import { ArrowRight, TriangleAlert } from 'lucide-react';
import type { IntegrationIssue } from '#common/api/integrations.ts';
import { getProvider } from '#common/integrations.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import {
  useIntegrationHealth,
  useResolveIntegrationHealth,
  useSnoozeIntegrationHealth,
} from '../data/integration-health.ts';
import { CofounderLink, cofounderPath, useCofounderNav } from '../navigation.tsx';

export function ConnectionHealthPanel() {
  const issues = useIntegrationHealth().data?.issues ?? [];
  const snooze = useSnoozeIntegrationHealth();
  const resolve = useResolveIntegrationHealth();
  const error = snooze.error ?? resolve.error;
  const { nav } = useCofounderNav();
  if (issues.length === 0) return null;
  return (
    <Panel tone="warning" padding="none">
      <header className="flex min-h-10 items-center gap-2 border-b border-warning/20 px-4 py-2">
        <TriangleAlert aria-hidden className="size-4 shrink-0 text-warning" />
        <h2 className="font-semibold">Connections need attention ({issues.length})</h2>
        {nav.section !== 'integrations' && (
          <Button asChild variant="link" size="xs" className="ml-auto">
            <CofounderLink href={cofounderPath({ section: 'integrations' })}>
              Manage
              <ArrowRight aria-hidden />
            </CofounderLink>
          </Button>
        )}
      </header>
      <ul className="divide-y divide-warning/20">
        {issues.map((issue) => (
          <ConnectionHealthRow
            key={issue.provider}
            issue={issue}
            busy={snooze.isPending || resolve.isPending}
            onSnooze={() => snooze.mutate({ provider: issue.provider })}
            onResolve={() => resolve.mutate({ provider: issue.provider })}
          />
        ))}
      </ul>
      <Failure error={error} className="px-4 pb-3" />
    </Panel>
  );
}

const ISSUES: Readonly<Record<IntegrationIssue['issueType'], { label: string; line: string }>> = {
  auth_revoked: {
    label: 'Auth Revoked',
    line: 'Login expired or revoked — reconnect to resume.',
  },
  config_missing: {
    label: 'Config Missing',
    line: 'Missing configuration (repo / team) — finish setup.',
  },
  error: { label: 'Error', line: 'Needs attention.' },
};

type ConnectionHealthRowProps = {
  issue: IntegrationIssue;
  busy: boolean;
  onSnooze: () => void;
  onResolve: () => void;
};

function ConnectionHealthRow({ issue, busy, onSnooze, onResolve }: ConnectionHealthRowProps) {
  const { provider, providerLabel, issueType } = issue;
  const { label, line } = ISSUES[issueType];
  return (
    <li className="flex flex-wrap items-center gap-x-4 gap-y-2 px-4 py-3">
      <div className="min-w-40 flex-1">
        <p className="flex items-center gap-2 font-medium">
          {providerLabel}
          <Badge variant="outline" size="sm">
            {label}
          </Badge>
        </p>
        <p className="text-label text-muted">{line}</p>
      </div>
      <div className="flex gap-1">
        <Reconnect provider={provider} />
        <Button variant="ghost" size="sm" disabled={busy} onClick={onSnooze}>
          Snooze
        </Button>
        <Button variant="ghost" size="sm" disabled={busy} onClick={onResolve}>
          Dismiss
        </Button>
      </div>
    </li>
  );
}

/** The keys of stores and ad networks lie in the settings. */
function Reconnect({ provider }: { provider: string }) {
  const { openLink } = useCofounderNav();
  if (getProvider(provider)) {
    const href = cofounderPath({ section: 'integration-detail', provider });
    return (
      <Button asChild variant="outline" size="sm">
        <CofounderLink href={href}>Reconnect</CofounderLink>
      </Button>
    );
  }
  return (
    <Button variant="outline" size="sm" onClick={() => openLink?.({ kind: 'connections' })}>
      Reconnect
    </Button>
  );
}
