/** The hosted service, asked for the owner's store accounts: it has keys of its own to them. */

import type { AuthenticatedRequest } from '#bridge/hosted-service.ts';
import { fieldsOf } from '#common/loose-values.ts';
import type { HostedApi } from './hosted-api.ts';

type CloudRequest = Omit<AuthenticatedRequest, 'isOthersWorkspace'> & {
  /** What didn't work, where the service doesn't say it. */
  failure: string;
};

/** Answers with the reply's `data`. */
export type Cloud = (request: CloudRequest) => Promise<unknown>;

export class CloudRefusal extends Error {
  readonly status: number;

  constructor(message: string, status: number) {
    super(message);
    this.status = status;
  }
}

export function createCloud(hostedApi: Pick<HostedApi, 'callAuthenticatedWebApi'>) {
  return async ({ failure, ...request }: CloudRequest): Promise<unknown> => {
    const reply = await hostedApi.callAuthenticatedWebApi(request);
    const { data, error } = fieldsOf(reply.data);
    if (reply.ok) return data;
    const message = typeof error === 'string' ? error : fieldsOf(error).message;
    throw new CloudRefusal(String(message || `${failure} (${reply.status})`), reply.status);
  };
}
