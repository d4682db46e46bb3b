/** One specialist: a chat with it, and beside it what it was told. */

import { useState } from 'react';
import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { useCofounderBreadcrumb } from '../../navigation.tsx';
import { findAgent } from '../agent-catalog.tsx';
import { AgentChat } from './agent-chat.tsx';
import { AgentSettings } from './agent-settings.tsx';
import { AgentsGate } from './agents-gate.tsx';
import { readAgentInstructions, useAgentInstalls } from './installs.ts';

export function AgentStudioView({ agentId }: { agentId: string }) {
  const agent = findAgent(agentId);
  useCofounderBreadcrumb(
    agent
      ? [{ label: 'Agents', to: { section: 'agents' } }, { label: agent.title }]
      : [{ label: 'Agents' }],
  );
  return (
    <AgentsGate>
      <AgentStudioPage agentId={agentId} />
    </AgentsGate>
  );
}

function AgentStudioPage({ agentId }: { agentId: string }) {
  const agents = useAgentInstalls();
  const install = agents.installs.find(({ id }) => id === agentId);
  const stored = readAgentInstructions(install?.config);
  const [edited, setEdited] = useState<string | null>(null);
  const instructions = edited ?? stored;
  return (
    <QueryView
      query={agents.query}
      loading={<LoadingState size="page" className="h-full" />}
      failure="Couldn't load this agent"
    >
      {() => (
        <div className="flex h-full">
          <AgentChat agentId={agentId} />
          <AgentSettings
            // The server refuses an id that it doesn't know.
            agentId={agentId as SpecialistAgentId}
            install={install}
            instructions={instructions}
            isEdited={instructions !== stored}
            onEdit={setEdited}
            isSaving={agents.isSaving}
            error={agents.error}
            onSave={agents.save}
          />
        </div>
      )}
    </QueryView>
  );
}
