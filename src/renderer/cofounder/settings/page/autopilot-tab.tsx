/** What the co-founder may do of its own ideas before the owner has seen them. */

import { useId } from 'react';
import { AUTO_APPROVABLE, shouldAutoApproveAction } from '#common/auto-approval.ts';
import { Button, Checkbox } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { RadioGrid, SettingsGroup } from '#renderer/ui/settings-page.tsx';
import type { PreferencesPatch } from '../../preferences-draft.ts';
import { PolicyRulesEditor } from '../policy-rules.tsx';
import type { PatchPreferences } from './preferences-draft-state.ts';

const LEVELS = [
  { value: '0', title: 'Off', blurb: 'Each of its ideas waits for you.' },
  { value: '1', title: 'What you allow', blurb: 'Only the changes that you tick below.' },
  { value: '2', title: 'Your tools', blurb: 'Also issues, Notion pages and webhook events.' },
  { value: '3', title: 'Your App Store page', blurb: 'Also its texts, and new versions.' },
] as const;

type Level = (typeof LEVELS)[number]['value'];

type AutopilotTabProps = { draft: PreferencesPatch; onPatch: PatchPreferences };

export function AutopilotTab({ draft, onPatch }: AutopilotTabProps) {
  const { agentMode, autopilotLevel, autoApproveTypes, policyRules } = draft;
  const isReading = agentMode !== 'write';
  return (
    <>
      {isReading && (
        <Panel tone="info" padding="sm" className="flex items-center justify-between gap-4">
          <span>The co-founder asks you first, so none of this happens by itself.</span>
          <Button variant="outline" size="sm" onClick={() => onPatch('agentMode', 'write')}>
            Let it make changes
          </Button>
        </Panel>
      )}
      <SettingsGroup
        title="Autopilot"
        description="What a briefing may do before you have read it. Ads, prices and campaigns always wait for you."
        plain
      >
        <RadioGrid
          options={LEVELS}
          // The highest level allows nothing more.
          value={String(Math.min(autopilotLevel, 3)) as Level}
          onChange={(level) => onPatch('autopilotLevel', Number(level))}
        />
      </SettingsGroup>
      <SettingsGroup title="Always allowed" plain>
        <div className="grid grid-cols-1 gap-2 sm:grid-cols-2">
          {AUTO_APPROVABLE.map(({ type, label }) => (
            <AllowedType
              key={type}
              label={label}
              isTicked={autoApproveTypes.includes(type)}
              isIncluded={
                !isReading &&
                shouldAutoApproveAction({ autopilotLevel, autoApproveTypes: [] }, type)
              }
              isLocked={isReading || autopilotLevel === 0}
              onChange={(isOn) => {
                const others = autoApproveTypes.filter((one) => one !== type);
                onPatch('autoApproveTypes', isOn ? [...others, type] : others);
              }}
            />
          ))}
        </div>
      </SettingsGroup>
      <SettingsGroup
        title="Rules"
        description="They come before the autopilot. The strictest one that fits decides."
        plain
      >
        <PolicyRulesEditor
          value={policyRules}
          onChange={(rules) => onPatch('policyRules', rules)}
        />
      </SettingsGroup>
    </>
  );
}

type AllowedTypeProps = {
  label: string;
  isTicked: boolean;
  /** The level allows it already. */
  isIncluded: boolean;
  isLocked: boolean;
  onChange: (isOn: boolean) => void;
};

function AllowedType({ label, isTicked, isIncluded, isLocked, onChange }: AllowedTypeProps) {
  const id = useId();
  const isFixed = isLocked || isIncluded;
  return (
    <label
      htmlFor={id}
      className={cx('ui-option-card', isFixed && 'cursor-default', isLocked && 'text-muted')}
    >
      <span className="flex items-center gap-2 font-medium">
        <Checkbox
          id={id}
          checked={isTicked || isIncluded}
          disabled={isFixed}
          onCheckedChange={onChange}
        />
        {label}
      </span>
      {isIncluded && <span className="text-label text-muted">Comes with the autopilot</span>}
    </label>
  );
}
