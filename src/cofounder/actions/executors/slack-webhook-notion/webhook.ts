/** Tells the owner's own web endpoint of events and of new briefings. */

import { lostChange } from '#node/request.ts';
import { runsJobsInProcess } from '#server/jobs.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';
import {
  type ActionExecutionResult,
  type ActionProvider,
  refusal,
  WRITE_TIMEOUT_MS,
} from '../../executor-interface.ts';

const REPORT_TIMEOUT_MS = 15_000;

export const WebhookProvider: ActionProvider = {
  async execute(action, { url, secret }, config) {
    if (action.type !== 'webhook_post') {
      return refusal(`WebhookProvider does not handle: ${action.type}`);
    }
    if (!url) return refusal('webhook url missing');
    const { event, summary } = action;
    const request = {
      // Earlier versions kept it with the settings.
      ...requestOf({ event, summary }, secret || config.secret),
      signal: AbortSignal.timeout(WRITE_TIMEOUT_MS),
    };
    try {
      return await resultOf(await send(String(url), request));
    } catch (error) {
      if (error instanceof UnsafeFetchError) return refusal(`webhook: ${error.message}`, 'config');
      throw lostChange('Webhook', error);
    }
  },
};

export async function deliverReportToWebhook({
  url,
  secret,
  ...report
}: {
  url: string;
  secret?: string | null;
  ownerEmail: string;
  appId: string;
  reportId: string;
  report: object;
}): Promise<ActionExecutionResult> {
  const request = {
    ...requestOf({ event: 'report.created', ...report }, secret),
    signal: AbortSignal.timeout(REPORT_TIMEOUT_MS),
  };
  const requireHttps = process.env.NODE_ENV === 'production';
  try {
    return await resultOf(await send(url, request, { requireHttps }));
  } catch (error) {
    return refusal(
      error instanceof UnsafeFetchError ? `webhook: ${error.message}` : 'webhook unreachable',
    );
  }
}

/** The owner's machine may reach into its own network; a server of ours may not. */
const send: typeof safePublicFetch = (url, request, options) =>
  runsJobsInProcess() ? fetch(url, request) : safePublicFetch(url, request, options);

const requestOf = (body: object, secret: unknown) => ({
  method: 'POST',
  headers: {
    'Content-Type': 'application/json',
    'User-Agent': 'Orvanta-Cofounder/1.0',
    ...(secret ? { 'X-Cofounder-Secret': String(secret) } : {}),
  },
  body: JSON.stringify({ ...body, timestamp: new Date().toISOString() }),
});

async function resultOf({ status, body }: Response): Promise<ActionExecutionResult> {
  await body?.cancel();
  return status >= 400
    ? refusal(`webhook returned ${status}`)
    : { success: true, externalId: String(status) };
}
