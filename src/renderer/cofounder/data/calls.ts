import type { Route } from '#common/api/route.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { isRefusal } from '#renderer/data/api/error.ts';

/** Only a key for a model helps. */
export const needsModelKey = (error: unknown): boolean => isRefusal(error, 'MODEL_KEY_NEEDED');

export const callCofounder =
  <Input extends object, Reply>(route: Route<Input, Reply>) =>
  (input: Input): Promise<Reply> =>
    callApi(route, input);
