import type { SpecialistAgentId, SpecialistAgentInstall } from '#common/cofounder-preferences.ts';
import { INTEGRATIONS } from '#common/integrations.ts';
import { providerLabel } from '#common/providers.ts';
import { Button, Checkbox, Label, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { Pane } from '#renderer/ui/layout/bar.tsx';
import { Status } from '#renderer/ui/states.tsx';
import { findAgent } from '../agent-catalog.tsx';
import { newInstall, readAgentConnectors } from './installs.ts';
import { ShareTemplateButton } from './share-template.tsx';
import { useSharing } from './sharing.ts';

type AgentSettingsProps = {
  agentId: SpecialistAgentId;
  /** Absent for one that was never installed. */
  install: SpecialistAgentInstall | undefined;
  instructions: string;
  isEdited: boolean;
  onEdit: (instructions: string) => void;
  isSaving: boolean;
  error: Error | null;
  onSave: (install: SpecialistAgentInstall) => Promise<unknown>;
};

export function AgentSettings({
  agentId,
  install,
  instructions,
  isEdited,
  onEdit,
  isSaving,
  error,
  onSave,
}: AgentSettingsProps) {
  const agent = findAgent(agentId);
  const connectors = readAgentConnectors(install?.config);
  const canShare = useSharing();
  /** What is being written goes along with every change. */
  const save = (changes: { enabled?: boolean; connectors?: string[] } = {}) => {
    const { config, ...known } = install ?? newInstall(agentId);
    const { enabled = known.enabled, connectors: preferred = connectors } = changes;
    const told = { ...config, instructions, connectors: preferred };
    // Its failure is shown below the instructions.
    onSave({ ...known, enabled, config: told }).catch(() => undefined);
  };
  const toggle = (provider: string) =>
    save({
      connectors: connectors.includes(provider)
        ? connectors.filter((one) => one !== provider)
        : [...connectors, provider],
    });
  return (
    <Pane
      side="right"
      title="Set-up"
      actions={
        <span className="flex items-center gap-2 pr-2 text-label text-muted">
          {install?.enabled ? 'Enabled' : 'Switched off'}
          <Switch
            size="sm"
            aria-label="Enabled"
            checked={install?.enabled ?? false}
            disabled={isSaving || agent?.status !== 'available'}
            onCheckedChange={(enabled) => save({ enabled })}
          />
        </span>
      }
    >
      <div className="grid gap-5 p-4">
        <div className="grid gap-2">
          <TextAreaField
            label="Instructions"
            hint="Once saved, they go with every question you ask it here, and into its report for each briefing."
            className="min-h-36"
            placeholder="What should it look after, and what should it leave alone?"
            value={instructions}
            onChange={onEdit}
          />
          <Failure error={error} otherwise="Save failed" />
          <Button
            variant="soft"
            size="sm"
            disabled={!isEdited}
            isBusy={isSaving}
            className="justify-self-start"
            onClick={() => save()}
          >
            Save
          </Button>
        </div>
        <section className="grid gap-1.5">
          <h3 className="ui-label">Preferred connectors</h3>
          <ul className="grid">
            {INTEGRATIONS.map(({ id }) => (
              <li key={id} className="flex h-7 items-center justify-between">
                <Label className="flex-1 font-normal">
                  <Checkbox
                    checked={connectors.includes(id)}
                    disabled={isSaving}
                    onCheckedChange={() => toggle(id)}
                  />
                  {providerLabel(id)}
                </Label>
                {connectors.includes(id) && <Status tone="success">Preferred</Status>}
              </li>
            ))}
          </ul>
        </section>
        {agent && (
          <section className="grid gap-1.5 text-label">
            <h3 className="ui-label">Works with</h3>
            <p className="text-muted">{agent.requirements.join(', ')}</p>
          </section>
        )}
        {canShare && (
          <ShareTemplateButton
            agentId={agentId}
            instructions={instructions}
            config={install?.config}
          />
        )}
      </div>
    </Pane>
  );
}
