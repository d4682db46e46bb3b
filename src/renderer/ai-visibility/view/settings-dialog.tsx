/** Which assistants are scanned, and how often. */

import { useState } from 'react';
import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityModel,
  type AiVisibilitySettings,
  type AiVisibilityStatus,
  assistantLabel,
} from '#common/ai-visibility.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Checkbox, Switch } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useUpdateAiVisibilitySettings } from '../data/changes.ts';
import { resolveCadenceDays } from '../gate.ts';
import { ModelMark } from '../reference/marks.tsx';
import { scanCosts } from '../scan-costs.ts';

type SettingsDialogProps = {
  /** Null while it is closed. */
  settings: AiVisibilitySettings | null;
  modelHealth: AiVisibilityStatus['modelHealth'];
  onClose: () => void;
};

export function SettingsDialog({ settings, onClose, ...form }: SettingsDialogProps) {
  return (
    <Dialog open={settings !== null} onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        {settings && <SettingsForm {...form} saved={settings} onDone={onClose} />}
      </DialogContent>
    </Dialog>
  );
}

const CADENCES = [3, 7, 14, 30];

type SettingsFormProps = {
  saved: AiVisibilitySettings;
  modelHealth: AiVisibilityStatus['modelHealth'];
  onDone: () => void;
};

function SettingsForm({ saved, modelHealth, onDone }: SettingsFormProps) {
  const { appId, country } = saved;
  const [enabled, setEnabled] = useState(saved.enabled);
  const [models, setModels] = useState<readonly AiVisibilityModel[]>(
    saved.models.length > 0 ? saved.models : AI_VISIBILITY_MODEL_SLUGS,
  );
  const [cadence, setCadence] = useState(resolveCadenceDays(saved.scanCadenceDays));
  const [hasDigest, setHasDigest] = useState(saved.weeklyDigestEnabled);
  const update = useUpdateAiVisibilitySettings();
  const toggle = (model: AiVisibilityModel) =>
    setModels(
      models.includes(model) ? models.filter((other) => other !== model) : [...models, model],
    );
  const save = () =>
    update.mutate(
      {
        appId,
        country,
        enabled,
        models: [...models],
        scanCadenceDays: cadence,
        // A service that doesn't know the digest yet still takes the rest.
        ...(hasDigest !== saved.weeklyDigestEnabled && { weeklyDigestEnabled: hasDigest }),
      },
      { onSuccess: onDone },
    );
  return (
    <>
      <DialogHeader>
        <DialogTitle>AI visibility settings</DialogTitle>
        <DialogDescription>
          Every scan asks each chosen assistant all active prompts. {scanCosts()}
        </DialogDescription>
      </DialogHeader>
      <div className="grid gap-5">
        <fieldset>
          <legend className="ui-label mb-1.5">Assistants</legend>
          <div className="divide-y divide-border rounded-panel border border-border">
            {AI_VISIBILITY_MODEL_SLUGS.map((model) => (
              <ModelRow
                key={model}
                model={model}
                isChosen={models.includes(model)}
                health={modelHealth[model]?.status}
                onToggle={() => toggle(model)}
              />
            ))}
          </div>
        </fieldset>
        <SettingsRow
          label="Scheduled scans"
          hint="Without them figures change only when you run a scan."
        >
          <Switch aria-label="Scheduled scans" checked={enabled} onCheckedChange={setEnabled} />
        </SettingsRow>
        <Field label="Scan every">
          {(field) => (
            <Choice
              {...field}
              value={String(cadence)}
              options={[...new Set([...CADENCES, cadence])]
                .sort((one, other) => one - other)
                .map((days) => ({ value: String(days), label: `${days} days` }))}
              onChange={(days) => setCadence(Number(days))}
              className="w-40"
            />
          )}
        </Field>
        {/* On one machine nobody sends it. */}
        {!hostedService().isLocal && (
          <SettingsRow label="Weekly digest" hint="What changed in AI answers, by e-mail.">
            <Switch aria-label="Weekly digest" checked={hasDigest} onCheckedChange={setHasDigest} />
          </SettingsRow>
        )}
        <Failure error={update.error} />
      </div>
      <DialogAnswers isPending={update.isPending} disabled={models.length === 0} onConfirm={save}>
        Save
      </DialogAnswers>
    </>
  );
}

type ModelRowProps = {
  model: AiVisibilityModel;
  isChosen: boolean;
  health: string | undefined;
  onToggle: () => void;
};

/** One that is down can be left out, but not added. */
function ModelRow({ model, isChosen, health, onToggle }: ModelRowProps) {
  const isDisabled = health === 'down' && !isChosen;
  const label = assistantLabel(model);
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is drawn by the kit
    <label className={cx('flex items-center gap-2.5 px-3 py-2', isDisabled && 'opacity-50')}>
      <Checkbox
        aria-label={label}
        checked={isChosen}
        disabled={isDisabled}
        onCheckedChange={onToggle}
      />
      <ModelMark model={model} />
      {label}
      {health === 'down' && (
        <Badge
          size="sm"
          variant="destructive"
          className="ml-auto"
          title="This provider is failing right now. Manual scans skip it until it recovers."
        >
          Unavailable
        </Badge>
      )}
      {health === 'degraded' && (
        <Badge
          size="sm"
          variant="warning"
          className="ml-auto"
          title="This provider is failing some requests right now; some results may be missing."
        >
          Degraded
        </Badge>
      )}
    </label>
  );
}
