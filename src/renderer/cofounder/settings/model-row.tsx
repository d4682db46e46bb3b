import { Button } from '#renderer/ui/controls.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { useLlmCatalog, usePreferences } from '../data/preferences.ts';
import { currentLlmSettings, llmModelLabel, llmProviderLabel } from '../preferences-draft.ts';

/** Which model the co-founder answers with. */
export function LocalModelRow({ onChange }: { onChange?: () => void }) {
  const settings = usePreferences();
  const models = useLlmCatalog();
  const errors = [useLoadError(settings), useLoadError(models)];
  const { data: preferences } = settings;
  const { data: catalog } = models;
  if (preferences === undefined || catalog === undefined) {
    return (
      <SettingsRow label="Model" hint={errors.find(Boolean)?.message ?? '…'}>
        {null}
      </SettingsRow>
    );
  }
  const { answering } = catalog;
  const { llmProvider } = currentLlmSettings(preferences, catalog);
  const answers =
    answering &&
    `${llmProviderLabel(catalog, answering.provider)} · ${llmModelLabel(catalog, answering.provider, answering.model)}`;
  return (
    <SettingsRow
      label="Model"
      hint={
        answers ?? `It needs a key for ${llmProviderLabel(catalog, llmProvider)} to think with.`
      }
    >
      {onChange && (
        <Button variant="outline" size="sm" onClick={onChange}>
          {answering ? 'Change' : 'Add a model key'}
        </Button>
      )}
    </SettingsRow>
  );
}
