/** The one way to send an e-mail. */

import { normalizeEmail } from '#common/email.ts';
import { trimmedText } from '#common/loose-values.ts';
import { createLogger } from '#node/logger.ts';
import { config, type ServerConfig } from '#server/config/config.ts';
import { loadConnectedAccount } from '#server/connected-account.ts';
import { sendWithFailover } from './failover.ts';
import {
  type EmailAddress,
  type EmailMessage,
  type EmailProvider,
  type EmailSendResult,
  nobody,
} from './message.ts';
import { cloudflareProvider, resendProvider } from './providers.ts';

type Settings = ServerConfig['email'];

/** A hosted service reaches its owners by an account of its own; on a user's machine they connect theirs. */
export function hasMailAccount(settings: Settings = config.email): boolean {
  const { resendApiKey, cloudflareAccountId, cloudflareApiToken } = settings;
  return !isOff(settings) && Boolean(resendApiKey || (cloudflareAccountId && cloudflareApiToken));
}

/** Reaches only the address of the Resend account itself, but needs no domain. */
export const RESEND_TEST_ADDRESS = 'onboarding@resend.dev';

const log = createLogger('Email');

/** A provider's failure is in the result, never raised. */
export async function sendEmail(message: EmailMessage): Promise<EmailSendResult> {
  const { subject } = message;
  const asked = [message.to].flat();
  const own = await ownAccount(message.ownerEmail ?? asked[0]?.address ?? '');
  processProviders ??= providersOf(config.email);
  const [primary, fallback = null] = own?.providers ?? processProviders;
  if (!primary) {
    log.info(`(disabled) would send "${subject}" to ${listed(asked)}`);
    return { ok: true, ...nobody() };
  }
  const to = allowedRecipients(asked, config.email);
  if (to.length < asked.length) {
    const blocked = asked.filter((one) => !to.includes(one));
    log.info(`guard: ${blocked.length} blocked of "${subject}": ${listed(blocked)}`);
  }
  if (to.length === 0) {
    log.warn('all recipients were blocked (set EMAIL_GUARD=false or add to EMAIL_GUARD_ALLOW)');
    return { ok: true, ...nobody() };
  }
  const address = own?.address ?? (message.from?.address || config.email.fromAddress);
  if (!address) {
    const error = 'no from address (set EMAIL_FROM_ADDRESS or pass message.from)';
    log.warn(error);
    return { ok: false, ...nobody(), error };
  }
  const email = { ...message, from: { name: 'Orvanta', ...message.from, address }, to };
  const { result, provider } = await sendWithFailover(primary, fallback, email);
  const { ok, error, delivered, queued, bounced } = result;
  if (ok) {
    const counts = `delivered=${delivered.length} queued=${queued.length} bounced=${bounced.length}`;
    log.info(`${provider.name}: "${subject}" ${counts}`);
  } else log.error(`${provider.name}: "${subject}" to ${listed(asked)}: ${error}`);
  return result;
}

const listed = (addresses: readonly EmailAddress[]) =>
  addresses.map(({ address }) => address).join(', ');

/** Those of this process's settings, first choice first; chosen with the first mail. */
let processProviders: EmailProvider[] | null = null;

export function providersOf(settings: Settings): EmailProvider[] {
  const { provider, resendApiKey, cloudflareAccountId, cloudflareApiToken } = settings;
  if (isOff(settings)) return [];
  const resend = resendApiKey ? [resendProvider(resendApiKey)] : [];
  const cloudflare =
    cloudflareAccountId && cloudflareApiToken
      ? [cloudflareProvider(cloudflareAccountId, cloudflareApiToken)]
      : [];
  switch (provider) {
    case '':
    case 'resend':
      if (provider && resend.length === 0) {
        log.warn('EMAIL_PROVIDER=resend but RESEND_API_KEY missing — emails disabled.');
        return [];
      }
      return [...resend, ...cloudflare];
    case 'cloudflare':
      if (cloudflare.length > 0) return [...cloudflare, ...resend];
      log.warn(
        'EMAIL_PROVIDER=cloudflare but CLOUDFLARE_ACCOUNT_ID / CLOUDFLARE_EMAIL_API_TOKEN missing — emails disabled.',
      );
      return [];
    default:
      log.warn(`EMAIL_PROVIDER=${provider} is unknown — emails disabled.`);
      return [];
  }
}

const isOff = ({ provider }: Settings) => ['disabled', 'off', 'false'].includes(provider);

/** A list alone restricts the recipients too. */
export function allowedRecipients(
  to: readonly EmailAddress[],
  { blocksOthers, allowed }: Pick<Settings, 'blocksOthers' | 'allowed'>,
): EmailAddress[] {
  const isGuarded = blocksOthers || allowed.length > 0;
  return to.filter(({ address }) => !isGuarded || allowed.includes(address.toLowerCase()));
}

/** The account at Resend that the owner connected, as on their own machine. */
async function ownAccount(
  ownerEmail: string,
): Promise<{ providers: EmailProvider[]; address: string } | null> {
  if (isOff(config.email)) return null;
  const account = await loadConnectedAccount(normalizeEmail(ownerEmail), 'email');
  const apiKey = trimmedText(account?.credentials.apiKey);
  if (!apiKey) return null;
  const address = trimmedText(account?.config.fromAddress) ?? RESEND_TEST_ADDRESS;
  return { providers: [resendProvider(apiKey)], address };
}
