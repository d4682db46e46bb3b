/** Answers pages from the owner's own analytics server. */

import { asRecord, trimmedText } from '#common/loose-values.ts';
import type { OwnAnswers } from '#main/account/hosted-api.ts';
import type { createAnalyticsSource } from './analytics-source.ts';

type Source = Pick<ReturnType<typeof createAnalyticsSource>, 'callSelfHostAnalytics'>;

/** An app that this server measures is called by a key of its own. */
const OWN_APP = /^\/?apps\/self-host%3A/;

export const serverAnswers = ({ callSelfHostAnalytics }: Source): OwnAnswers => ({
  handles: ({ apiBase, path }) =>
    OWN_APP.test(path) || (apiBase === 'machine' && /^\/?apps(?:[/?]|$)/.test(path)),
  async request({ method, path, body }) {
    const place = OWN_APP.test(path) ? path.replace(OWN_APP, '/apps/') : path;
    const reply = await callSelfHostAnalytics({ method, path: `/v1${place}`, body });
    const { ok, status, data } = reply;
    // A read that brings nothing has failed, whatever the server calls it.
    if (ok && (data || method !== 'GET')) return reply;
    const error = asRecord(asRecord(data)?.error);
    const message = trimmedText(error?.message) ?? `The server answered ${status}.`;
    return { ok: false, status, data: { error: { ...error, message } } };
  },
});
