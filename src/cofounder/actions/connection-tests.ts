/** Whether what the owner entered works, before it is saved: a request or two to the service. */

import { errorMessage } from '#common/error-message.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { ServiceError } from '#common/service-error.ts';
import { mintGithubInstallationToken, readGithubUser } from '#integrations/github.ts';
import { requestJson } from '#node/request.ts';
import { probeTelegramBot } from '../messaging/telegram-bot.ts';
import { probeCursorApi } from './executors/coding-agents/cursor.ts';
import { probeHermesGateway } from './executors/coding-agents/hermes.ts';
import { probeOpenClawGateway } from './executors/coding-agents/openclaw.ts';
import { resolveTeamId } from './executors/linear.ts';
import { linearTokenOf, refreshLinearTokenIfNeeded } from './executors/linear-token.ts';
import { listNotionDatabases } from './executors/slack-webhook-notion/notion.ts';
import { postViaBot } from './executors/slack-webhook-notion/slack.ts';

type ConnectionTest =
  | {
      ok: true;
      /** Settings that the test told, or put right. */
      config?: LooseRecord;
    }
  | { ok: false; error: string };

type Connection = { ownerEmail: string; credentials: LooseRecord; config: LooseRecord };

const refused = (error: string): ConnectionTest => ({ ok: false, error });

const TESTS: Readonly<Record<string, (connection: Connection) => Promise<ConnectionTest>>> = {
  async email({ ownerEmail, credentials, config }) {
    const fromAddress = trimmedText(config.fromAddress);
    // What draws mails takes longer to load than all else here.
    const { sendFirstEmail } = await import('../messaging/first-email.ts');
    return sendFirstEmail(ownerEmail, { apiKey: String(credentials.apiKey), fromAddress });
  },

  async telegram({ credentials }) {
    const probe = await probeTelegramBot(String(credentials.botToken));
    return probe.ok ? { ok: true, config: { botUsername: probe.bot.username } } : probe;
  },

  async slack({ credentials, config }) {
    const botToken = String(credentials.botToken);
    const headers = { Authorization: `Bearer ${botToken}` };
    const asked = { method: 'POST', headers, isRead: true } as const;
    const { ok, error } = await requestJson('slack', '/auth.test', asked);
    if (!ok) return refused(`Slack refused the token: ${error}`);
    const channel = trimmedText(config.defaultChannel);
    if (!channel) return { ok: true };
    // What may write in a channel may not look whether there is one.
    const text = 'Your co-founder can write here now.';
    const blocks = [{ type: 'section', text: { type: 'plain_text', text } }];
    const first = await postViaBot(botToken, channel, { text, blocks });
    if (first.success) return { ok: true };
    return refused(
      /channel_not_found|not_in_channel/.test(first.error)
        ? `Your Slack app can't write to ${channel}. Check the name, and invite the app there.`
        : first.error,
    );
  },

  async linear({ ownerEmail, credentials, config }) {
    const team = String(config.teamId ?? '');
    const current = await refreshLinearTokenIfNeeded(ownerEmail, credentials);
    const isThere = await resolveTeamId(String(linearTokenOf(current)), team);
    if (isThere) return { ok: true };
    return refused(`Linear has no team "${team}". Enter the letters before its issues' numbers.`);
  },

  async github({ credentials: { token, installationId } }) {
    if (token || !installationId) await readGithubUser(String(token));
    else await mintGithubInstallationToken(String(installationId));
    return { ok: true };
  },

  async notion({ credentials, config }) {
    const databases = await listNotionDatabases(String(credentials.token), { limit: 2 });
    const [only, another] = databases;
    // Nothing to choose from.
    return !config.databaseId && only && !another
      ? { ok: true, config: { databaseId: only.id } }
      : { ok: true };
  },

  async cursor({ credentials }) {
    await probeCursorApi(String(credentials.apiKey));
    return { ok: true };
  },

  async hermes({ credentials, config }) {
    return { ok: true, config: { baseUrl: await probeHermesGateway(credentials, config) } };
  },

  async openclaw({ credentials, config }) {
    return { ok: true, config: { baseUrl: await probeOpenClawGateway(credentials, config) } };
  },

  async webhook({ credentials }) {
    const isAddress = /^https?:$/.test(URL.parse(String(credentials.url))?.protocol ?? '');
    return isAddress ? { ok: true } : refused('This is no web address. It begins with https://');
  },
};

export async function testIntegrationCredentials(
  provider: string,
  connection: Connection,
): Promise<ConnectionTest> {
  try {
    return (await TESTS[provider]?.(connection)) ?? { ok: true };
  } catch (error) {
    const name = providerLabel(provider);
    const isKeyWrong = error instanceof ServiceError && error.kind === 'auth';
    return refused(
      isKeyWrong ? `${name} doesn't accept this key.` : `${name}: ${errorMessage(error)}`,
    );
  }
}
