/** Wakes an agent through the hook of the owner's OpenClaw gateway, which can't be asked afterwards. */

import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { type ActionProvider, refusal, WRITE_TIMEOUT_MS } from '../../executor-interface.ts';
import { assertTaskFor, buildDelegatePrompt, delegateSessionKey, keyOf } from './delegated-task.ts';
import { askGateway, type Gateway, gatewayUrlOf } from './gateway.ts';

const PROBE_TIMEOUT_MS = 10_000;

const LIVE_STATES: readonly unknown[] = ['ok', 'live', 'ready'];

const gatewayOf = (credentials: LooseRecord, config: LooseRecord): Gateway => {
  const { token, ...others } = credentials;
  return {
    agent: 'openclaw',
    baseUrl: gatewayUrlOf('openclaw', config),
    key: trimmedText(token) ?? keyOf(others),
  };
};

const hookOf = ({ hooksPath }: LooseRecord): string => {
  const path = (trimmedText(hooksPath) ?? 'hooks').replace(/^\/+|\/+$/g, '');
  return `/${path}/agent`;
};

export const OpenClawProvider: ActionProvider = {
  async execute(action, credentials, config) {
    assertTaskFor('openclaw', action);
    const { repoContext, appId } = config;
    const [deliver, agentId, to] = [config.deliver, config.agentId, config.to].map(trimmedText);
    const call = {
      message: buildDelegatePrompt(action, repoContext),
      name: 'Orvanta Co-founder',
      wakeMode: 'now',
      deliver: Boolean(deliver),
      ...(deliver && { channel: deliver }),
      ...(agentId && { agentId }),
      ...(to && { to }),
    };
    const sessionKey = `hook:${delegateSessionKey(appId, action.title)}`;
    const gateway = gatewayOf(credentials, config);
    const send = (body: object) =>
      askGateway(gateway, hookOf(config), { method: 'POST', body, timeoutMs: WRITE_TIMEOUT_MS });
    const answer = await send({ ...call, sessionKey }).catch((error) => {
      // A gateway takes none from outside unless its owner allows it, and has started nothing.
      if (isRefused(error, 400) && /session/i.test(error.message)) return send(call);
      throw error;
    });
    if (answer.ok === false) {
      return refusal(`OpenClaw rejected the hook: ${trimmedText(answer.error) ?? 'unknown'}`);
    }
    return { success: true, externalId: String(answer.runId || `openclaw-${Date.now()}`) };
  },
};

const isRefused = (error: unknown, status: number): error is ServiceError =>
  error instanceof ServiceError && error.status === status;

/** Whether the gateway runs, has its hooks switched on and knows the token. */
export async function probeOpenClawGateway(
  credentials: LooseRecord,
  config: LooseRecord,
): Promise<string> {
  const gateway = gatewayOf(credentials, config);
  const options = { timeoutMs: PROBE_TIMEOUT_MS };
  const isLive = (path: string) =>
    askGateway({ ...gateway, key: null }, path, options).then(
      ({ ok, status }) => ok === true || LIVE_STATES.includes(status),
      (error) => {
        // It said no, or something else answered. An address that may not be asked is the reason itself.
        if (error instanceof ServiceError && error.status !== null) return false;
        throw error;
      },
    );
  if (!(await isLive('/healthz')) && !(await isLive('/health'))) {
    throw new Error(
      'gateway health check failed — expected JSON from /healthz (not Control UI HTML). Is hooks ingress enabled?',
    );
  }
  const empty = { ...options, method: 'POST', body: {} };
  await askGateway(gateway, hookOf(config), empty).catch((error) => {
    // The hook took the token, and only misses its message.
    if (!isRefused(error, 400)) throw error;
  });
  return gateway.baseUrl;
}
