/** The specialists that there are, and what other owners have made of them. */

import { ArrowRight, Check } from 'lucide-react';
import type { AgentTemplate } from '#common/api/agent-templates.ts';
import { Button, buttonVariants } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardSection, panelVariants } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useAgentTemplates, useInstallAgentTemplate } from '../../data/agent-templates.ts';
import {
  CofounderLink,
  cofounderPath,
  useCofounderBreadcrumb,
  useCofounderNav,
} from '../../navigation.tsx';
import { SpecialistAgentAvatar } from '../agent-avatar.tsx';
import { SPECIALIST_AGENT_CATALOG, type SpecialistAgent } from '../agent-catalog.tsx';
import { AgentsGate } from './agents-gate.tsx';
import { installAgain, useAgentInstalls } from './installs.ts';
import { useSharing } from './sharing.ts';

export function AgentsHomeView() {
  useCofounderBreadcrumb([{ label: 'Agents' }]);
  const hasTemplates = useSharing();
  return (
    <AgentsGate>
      <DashboardPageContent maxWidth="5xl" className="grid content-start gap-6">
        <p className="text-muted">
          Chat-first specialists with instructions and connectors — separate from deterministic
          Workflows playbooks.
        </p>
        <YourAgents />
        {hasTemplates && <Templates />}
      </DashboardPageContent>
    </AgentsGate>
  );
}

const GRID = 'grid gap-3 sm:grid-cols-2 xl:grid-cols-3';
const CARD = `${panelVariants({ tone: 'default' })} flex flex-col gap-3`;

const AVAILABLE = SPECIALIST_AGENT_CATALOG.filter(({ status }) => status === 'available');

function YourAgents() {
  const { navigate } = useCofounderNav();
  const { query, installs, isSaving, error, save } = useAgentInstalls();
  const install = async ({ id }: SpecialistAgent) => {
    await save(installAgain(installs, id));
    navigate({ section: 'agent-detail', agentId: id });
  };
  return (
    <DashboardSection
      title="Your agents"
      action={
        <CofounderLink
          href="/dashboard/co-founder/workflows"
          className="text-label text-info hover:underline"
        >
          Need a fixed playbook? Open Workflows →
        </CofounderLink>
      }
    >
      <Failure error={error} />
      <QueryView
        query={query}
        loading={
          <div className={GRID}>
            {AVAILABLE.map(({ id }) => (
              <Skeleton key={id} className="h-38" />
            ))}
          </div>
        }
        failure="Couldn't load your agents"
        dense
      >
        {() => (
          <ul className={GRID}>
            {AVAILABLE.map((agent) => (
              <AgentCard
                key={agent.id}
                agent={agent}
                isInstalled={installs.some(({ id, enabled }) => id === agent.id && enabled)}
                isSaving={isSaving}
                // Its failure stands above the cards.
                onInstall={() => install(agent).catch(() => undefined)}
              />
            ))}
          </ul>
        )}
      </QueryView>
    </DashboardSection>
  );
}

type AgentCardProps = {
  agent: SpecialistAgent;
  isInstalled: boolean;
  isSaving: boolean;
  onInstall: () => void;
};

function AgentCard({ agent, isInstalled, isSaving, onInstall }: AgentCardProps) {
  const { id, title, category, summary, profileImageUrl } = agent;
  return (
    <li className={CARD}>
      <div className="flex items-center gap-3">
        <SpecialistAgentAvatar agentId={id} src={profileImageUrl} size="sm" />
        <div className="min-w-0 flex-1">
          <h4 className="truncate font-semibold">{title}</h4>
          <p className="text-caption text-muted">{category}</p>
        </div>
        {isInstalled && (
          <Badge variant="success" size="sm">
            <Check aria-hidden />
            Installed
          </Badge>
        )}
      </div>
      <p className="flex-1 text-label text-muted">{summary}</p>
      {isInstalled ? (
        <CofounderLink
          href={cofounderPath({ section: 'agent-detail', agentId: id })}
          className={buttonVariants({ variant: 'soft', size: 'sm' })}
        >
          Open studio
        </CofounderLink>
      ) : (
        <Button variant="outline" size="sm" disabled={isSaving} onClick={onInstall}>
          Install
        </Button>
      )}
    </li>
  );
}

function Templates() {
  const { navigate } = useCofounderNav();
  const templates = useAgentTemplates();
  const { mutate, isPending, error } = useInstallAgentTemplate();
  const install = (slug: string) =>
    mutate(
      { slug },
      { onSuccess: ({ agentId }) => navigate({ section: 'agent-detail', agentId }) },
    );
  return (
    <DashboardSection title="Templates" description="Use as a starting point — share yours later">
      <Failure error={error} otherwise="Could not use template" />
      <QueryView
        query={templates}
        loading={<Skeleton className="h-38" />}
        failure="Couldn't load templates"
        dense
      >
        {({ templates: listed }) =>
          listed.length === 0 ? (
            <EmptyState tone="dashed" dense title="No templates yet" />
          ) : (
            <ul className={GRID}>
              {listed.map((template) => (
                <TemplateCard
                  key={template.id}
                  template={template}
                  isBusy={isPending}
                  onUse={() => install(template.slug)}
                />
              ))}
            </ul>
          )
        }
      </QueryView>
    </DashboardSection>
  );
}

type TemplateCardProps = { template: AgentTemplate; isBusy: boolean; onUse: () => void };

function TemplateCard({ template, isBusy, onUse }: TemplateCardProps) {
  const { solution, isOfficial, title, description, useCount, authorName } = template;
  return (
    <li className={CARD}>
      <div className="grid flex-1 content-start gap-1">
        <p className="flex items-center justify-between gap-2 text-caption text-muted uppercase">
          {solution}
          {isOfficial && (
            <Badge variant="info" size="sm">
              Official
            </Badge>
          )}
        </p>
        <h4 className="font-semibold">{title}</h4>
        <p className="line-clamp-3 text-label text-muted">{description}</p>
      </div>
      <p className="text-caption text-faint">
        {formatNumber(useCount)} uses
        {authorName && ` · ${authorName}`}
      </p>
      <Button variant="outline" size="sm" disabled={isBusy} onClick={onUse}>
        Use template
        <ArrowRight aria-hidden />
      </Button>
    </li>
  );
}
