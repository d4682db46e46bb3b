/** Which specialists work for the owner. */

import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { panelVariants } from '#renderer/ui/layout/panel.tsx';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { SpecialistAgentAvatar } from '../../agents/agent-avatar.tsx';
import { SPECIALIST_AGENT_CATALOG, type SpecialistAgent } from '../../agents/agent-catalog.tsx';
import { installAgain, withInstall } from '../../agents/agent-pages/installs.ts';
import type { PreferencesPatch } from '../../preferences-draft.ts';
import type { PatchPreferences } from './preferences-draft-state.ts';

type SpecialistsProps = { draft: PreferencesPatch; onPatch: PatchPreferences };

export function Specialists({ draft, onPatch }: SpecialistsProps) {
  const installs = draft.specialistAgents;
  return (
    <SettingsGroup title="Specialists" plain>
      <ul className="grid gap-3 sm:grid-cols-2">
        {SPECIALIST_AGENT_CATALOG.map((agent) => {
          const isInstalled = installs.some(({ id, enabled }) => id === agent.id && enabled);
          return (
            <SpecialistCard
              key={agent.id}
              agent={agent}
              isInstalled={isInstalled}
              // One that is removed is forgotten.
              onToggle={() =>
                onPatch(
                  'specialistAgents',
                  isInstalled
                    ? installs.filter(({ id }) => id !== agent.id)
                    : withInstall(installs, installAgain(installs, agent.id)),
                )
              }
            />
          );
        })}
      </ul>
    </SettingsGroup>
  );
}

type SpecialistCardProps = { agent: SpecialistAgent; isInstalled: boolean; onToggle: () => void };

function SpecialistCard({ agent, isInstalled, onToggle }: SpecialistCardProps) {
  const { id, title, category, status, summary, profileImageUrl } = agent;
  const isPlanned = status === 'planned';
  return (
    <li
      className={cx(
        panelVariants({ tone: 'default' }),
        'flex flex-col gap-3',
        isInstalled && 'border-strong',
        isPlanned && 'opacity-60',
      )}
    >
      <div className="flex items-center gap-3">
        <SpecialistAgentAvatar agentId={id} src={profileImageUrl} />
        <div className="grid min-w-0 justify-items-start gap-1">
          <h4 className="max-w-full truncate font-semibold">{title}</h4>
          <span className="flex gap-1">
            <Badge variant="muted" size="sm" className="uppercase">
              {category}
            </Badge>
            {isPlanned && (
              <Badge variant="outline" size="sm">
                Planned
              </Badge>
            )}
          </span>
        </div>
      </div>
      <p className="line-clamp-3 flex-1 text-label text-muted">{summary}</p>
      <Button
        variant={isInstalled ? 'soft' : 'outline'}
        size="sm"
        aria-pressed={isInstalled}
        disabled={isPlanned}
        onClick={onToggle}
      >
        {isPlanned ? 'Soon' : isInstalled ? 'Installed' : 'Install'}
      </Button>
    </li>
  );
}
