import { Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { SettingsRow } from '#renderer/ui/settings-page.tsx';
import { usePreferences, useUpdatePreferences } from '../../data/preferences.ts';
import { useCofounderIntegrations } from '../../integrations/client.ts';
import { textOf } from '../../integrations/connect-form.tsx';

const SLACK = 'slack';

/** Only for who has connected it. It saves by itself, since connections change the same list. */
export function SlackRow() {
  const { data: stored } = usePreferences();
  const { byProvider } = useCofounderIntegrations();
  const { mutate, isPending, error } = useUpdatePreferences();
  const slack = byProvider.get(SLACK);
  if (!stored || !slack?.enabled) return null;
  const { enabledIntegrations: used } = stored;
  const others = used.filter((provider) => provider !== SLACK);
  const channel = textOf(slack.config.defaultChannel) || textOf(slack.config.channelId);
  const place = channel ? `in ${channel}` : 'where you last wrote to your co-founder';
  return (
    <SettingsRow
      label={<label htmlFor="briefs-slack">Slack</label>}
      hint={
        error ? (
          <Failure error={error} otherwise="Save failed" />
        ) : (
          `Each briefing, and what waits for you, arrives ${place} too.`
        )
      }
    >
      <Switch
        id="briefs-slack"
        checked={used.includes(SLACK)}
        disabled={isPending}
        onCheckedChange={(isOn) =>
          mutate({ enabledIntegrations: isOn ? [...others, SLACK] : others })
        }
      />
    </SettingsRow>
  );
}
