import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Switch } from '#renderer/ui/controls.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { useSeoMode, useSetSeoMode } from '../mode.ts';
import { SeoActionError } from '../workspace/notices.tsx';

export function ModeSettings() {
  const { data: mode } = useSeoMode();
  const setting = useSetSeoMode();
  const isLocal = mode === 'local';
  return (
    <DashboardPanel
      title="Where SEO data lives"
      description="Switch any time. Projects don't move between modes — each side keeps its own."
      className="bg-card"
    >
      <DashboardPanelBody className="grid gap-3">
        {mode ? (
          <SettingsRow
            label={isLocal ? `Local — ${THIS_MACHINE} only` : 'Cloud — hosted engine'}
            hint={
              isLocal
                ? 'Key in the keychain, rows in ~/.orvanta/seo-growth.db alongside the other Local Data sets. Nothing leaves the machine, and every keyword check is billed to your DataForSEO account.'
                : "Rank checks run on Orvanta's schedule and reuse a SERP pool shared across members, so keywords someone already checked today cost nothing."
            }
          >
            <Switch
              aria-label="Keep SEO data on this machine"
              checked={isLocal}
              onCheckedChange={(checked) => setting.mutate(checked ? 'local' : 'cloud')}
            />
          </SettingsRow>
        ) : (
          <Spinner />
        )}
        <SeoActionError error={setting.error} />
      </DashboardPanelBody>
    </DashboardPanel>
  );
}
