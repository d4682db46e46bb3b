import { hostedService } from '#renderer/data/bridge.ts';
import { Switch } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { usePreferences } from '../../data/preferences.ts';
import { readPublicDiarySlug } from '../../preferences-draft.ts';

type PublicDiaryRowProps = { isOn: boolean; onChange: (isOn: boolean) => void };

/** Without a hosted service nobody could read it. */
export function PublicDiaryRow({ isOn, onChange }: PublicDiaryRowProps) {
  const { data: stored } = usePreferences();
  const { isLocal, coreApi } = hostedService();
  if (isLocal) return null;
  const slug = stored?.publicDiaryEnabled ? readPublicDiarySlug(stored) : null;
  const address = slug && `${coreApi}/cofounder/diary/${slug}`;
  return (
    <SettingsRow
      label={<label htmlFor="briefs-diary">Public diary</label>}
      hint={
        isOn && address ? (
          <span className="flex items-center gap-1">
            <span className="truncate">{address}</span>
            <CopyButton text={address} label="the diary's address" />
          </span>
        ) : (
          'Publishes each briefing, without amounts in dollars, for everybody who has its address.'
        )
      }
    >
      <Switch id="briefs-diary" checked={isOn} onCheckedChange={onChange} />
    </SettingsRow>
  );
}
