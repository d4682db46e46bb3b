/**
 * The owner's private address for events of their own systems. Whoever has its token and signs with its
 * secret needs no sign-in; an event becomes a signal, and an urgent one is looked at right away.
 */

import { createHash, createHmac, randomBytes } from 'node:crypto';
import type {
  CustomWebhookConfig,
  customWebhookRoutes,
  inboundEventRoutes,
  RecordedEvent,
} from '#common/api/inbound-events.ts';
import { SIGNAL_SEVERITIES } from '#common/api/signals.ts';
import type { TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { cutText, storableText } from '#common/short-text.ts';
import { isSameText } from '#node/same-text.ts';
import type { Handler } from '#server/api/area.ts';
import { ownAddress, ownerOf, refuseBelow } from '#server/api/requests.ts';
import { getTrackedAppsForUser } from '#server/app-eligibility.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { runsJobsInProcess } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { decryptApiKey, encryptApiKey } from '#server/secret-vault.ts';
import { dispatchSignalNow } from '../automation/signal-dispatch.ts';
import { recordSignal } from '../automation/signals.ts';

const WEBHOOK_PATH_PREFIX = '/v1/cofounder/webhooks/custom';
const SIGNATURE_HEADER = 'X-Orvanta-Signature';

const TOKEN_BYTES = 24;
const SECRET_BYTES = 32;
const MAX_SUMMARY_CHARS = 500;
const HASH_CHARS = 16;

const endpoints = () => supabase.from('cofounder_webhook_endpoints');

export const getCustomWebhook: Handler<typeof customWebhookRoutes.getCustomWebhook> = (c) =>
  answerWith(c, getOrCreateGenericWebhook);

export const rotateCustomWebhook: Handler<typeof customWebhookRoutes.rotateCustomWebhook> = (c) =>
  answerWith(c, rotateGenericWebhook);

type Keys = { token: string; secret: string };

async function answerWith(
  c: ServerContext,
  keysOf: (ownerEmail: string) => Promise<Keys>,
): Promise<Reply<CustomWebhookConfig>> {
  // Nobody outside reaches the application's own process.
  if (runsJobsInProcess()) {
    return error(c, 'UNAVAILABLE', 'Incoming events need the hosted service.', 503);
  }
  const refusal = refuseBelow(c, 'admin');
  if (refusal) return refusal;
  const { token, secret } = await keysOf(normalizeEmail(ownerOf(c)));
  const url = `${ownAddress(c)}${WEBHOOK_PATH_PREFIX}/${token}`;
  return ok(c, { url, secret, signatureHeader: SIGNATURE_HEADER });
}

async function getOrCreateGenericWebhook(ownerEmail: string): Promise<Keys> {
  const known = await readKeys(ownerEmail);
  if (known) return known;
  // Of two who ask first at the same moment both get what one of them has made.
  const made = sealed(ownerEmail, newKeys());
  await endpoints().upsert(made, { onConflict: 'owner_email', ignoreDuplicates: true });
  return (await readKeys(ownerEmail)) ?? rotateGenericWebhook(ownerEmail);
}

async function rotateGenericWebhook(ownerEmail: string): Promise<Keys> {
  const keys = newKeys();
  await endpoints().upsert(sealed(ownerEmail, keys), { onConflict: 'owner_email' });
  return keys;
}

async function readKeys(ownerEmail: string): Promise<Keys | null> {
  const { data } = await endpoints().select().eq('owner_email', ownerEmail).maybeSingle();
  const secret = data && secretOf(data);
  return secret ? { token: data.token, secret } : null;
}

const newKeys = (): Keys => ({
  token: randomBytes(TOKEN_BYTES).toString('hex'),
  secret: randomBytes(SECRET_BYTES).toString('hex'),
});

function sealed(ownerEmail: string, { token, secret }: Keys) {
  const box = encryptApiKey(secret);
  if (box) return { owner_email: ownerEmail, token, secret: box, enabled: true };
  throw new Error('COFOUNDER_CREDENTIALS_SECRET is required to store the secret of a webhook');
}

type Endpoint = TableRow<'cofounder_webhook_endpoints'>;

/** Earlier versions stored it as it was. */
const secretOf = ({ secret }: Endpoint): string | null =>
  /^[\da-f]{64}$/.test(secret) ? secret : decryptApiKey(secret);

export const receiveCustomEvent: Handler<typeof inboundEventRoutes.receiveCustomEvent> = async (
  c,
  { token },
) => {
  const signature = c.req.header(SIGNATURE_HEADER);
  const endpoint = await verifyGenericWebhook(String(token), c.get('rawBody'), signature);
  if (!endpoint) {
    const message =
      'The address or the signature is wrong. Sign the body exactly as you send it, as application/json.';
    return error(c, 'INVALID_SIGNATURE', message, 401);
  }
  const result = await processGenericWebhook(endpoint, c.get('body'));
  return ok(c, result, result.recorded ? 200 : 422);
};

async function verifyGenericWebhook(
  token: string,
  body: Uint8Array,
  signature: string | undefined,
): Promise<Endpoint | null> {
  const { data: endpoint } = await endpoints().select().eq('token', token).maybeSingle();
  const secret = endpoint?.enabled && secretOf(endpoint);
  if (!secret || !signature) return null;
  const expected = createHmac('sha256', secret).update(body).digest('hex');
  return isSameText(signature.trim().replace(/^sha256=/i, ''), expected) ? endpoint : null;
}

async function processGenericWebhook(
  { owner_email: ownerEmail, default_app_id: defaultAppId }: Endpoint,
  event: LooseRecord,
): Promise<RecordedEvent> {
  const summary = textFrom(event.summary);
  if (!summary) return { recorded: false, reason: 'missing_summary' };
  const appId = await appOf(ownerEmail, textFrom(event.appId) ?? defaultAppId);
  if (!appId) return { recorded: false, reason: 'no_app' };
  const severity = String(event.severity).toLowerCase();
  const signal = await recordSignal({
    ownerEmail,
    appId,
    kind: 'manual',
    severity: SIGNAL_SEVERITIES.find((known) => known === severity) ?? 'medium',
    fingerprint: textFrom(event.fingerprint) ?? `custom:${hashOf(summary)}`,
    metricPath: textFrom(event.metricPath),
    magnitude: typeof event.magnitude === 'number' ? event.magnitude : null,
    summary: cutText(summary, MAX_SUMMARY_CHARS),
    payload: { source: 'custom_webhook', providedKind: textFrom(event.kind) },
  });
  const received = endpoints()
    .update({ last_event_at: new Date().toISOString() })
    .eq('owner_email', ownerEmail);
  await optional('the time of the last event', null, received);
  await optional('the dispatch of an event', false, dispatchSignalNow(signal));
  return { recorded: true, signalId: signal.id };
}

const textFrom = (value: unknown) =>
  typeof value === 'string' ? trimmedText(storableText(value)) : null;

const hashOf = (text: string) => createHash('sha1').update(text).digest('hex').slice(0, HASH_CHARS);

/** Nobody would look at an event of an app that the owner doesn't have. */
async function appOf(ownerEmail: string, named: string | null): Promise<string | null> {
  if (named) return findOwnerApp(await loadOwnerApps(ownerEmail), named)?.app_id ?? null;
  const [first] = await getTrackedAppsForUser(ownerEmail, { liveOnly: true });
  return first ?? null;
}
