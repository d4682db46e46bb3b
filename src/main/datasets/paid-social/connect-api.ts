/** The core API's side of Meta and TikTok, which keeps their tokens. */

import { requestOf } from '#common/api/request.ts';
import type { AskApi, Route } from '#common/api/route.ts';
import { asRecord, fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { CoreApiReply } from '#common/main-process-questions.ts';
import { ServiceError, type ServiceFailureKind } from '#common/service-error.ts';
import { askMainProcess } from '#node/parent-process.ts';

/** How long a sync covers, and the most that the networks keep. */
export const SYNC_DAYS = 90;

/** `service` is how messages call the network. */
export const askConnectApi =
  (service: string): AskApi =>
  async <Input extends object, Reply>(route: Route<Input, Reply>, input: NoInfer<Input>) => {
    const { method, path, body } = requestOf(route, input);
    const reply = await askMainProcess('coreApi', { method, path, ...(body && { body }) });
    if (!reply.ok) throw refusalOf(service, reply);
    const answer = asRecord(reply.data);
    return (answer && 'data' in answer ? answer.data : reply.data) as Reply;
  };

function refusalOf(service: string, { status, data }: CoreApiReply): ServiceError {
  const { code, message, details } = fieldsOf(fieldsOf(data).error);
  const text = trimmedText(message) ?? `${service} could not be read (${status}). Try again later.`;
  const kind = trimmedText(fieldsOf(details).kind) as ServiceFailureKind | null;
  return new ServiceError(service, status, String(code ?? ''), text, kind ? { kind } : {});
}
