/** Where what is told of many measured terms is reckoned. */

import type { Route } from '#common/api/route.ts';
import { isWebApiElsewhere, orvantaApiFetch } from '#server/web-api.ts';

/** A hosted service measures the terms itself, so beside one the tables here are empty, and it is asked. */
export const whereMeasured =
  <Input extends object, Reply>(
    route: Route<Input, Reply>,
    input: NoInfer<Input>,
    reckon: () => Promise<Reply>,
  ) =>
  async (): Promise<Reply> => {
    if (!isWebApiElsewhere()) return reckon();
    // The signed-in user's own credential goes along.
    const reply = await orvantaApiFetch(route, input, '');
    if (reply === null) throw new Error("The keywords can't be read just now.");
    return reply;
  };
