/** The keys of this machine that the owner has the hosted service keep as well: its co-founder reads with them. */

import { requestOf } from '#common/api/request.ts';
import type { Route } from '#common/api/route.ts';
import { keptKeyRoutes } from '#common/api/store-accounts.ts';
import { errorMessage } from '#common/error-message.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { providerLabel } from '#common/providers.ts';
import type { KeptKeys } from '#common/store-accounts.ts';
import type { Cloud } from '#main/account/cloud.ts';
import { identityFromToken } from '#main/account/hosted-api.ts';
import type { createTokenSource } from '#main/account/saved-session.ts';
import { addNotice } from '#node/notices.ts';

export type KeysInCloud = {
  list: () => Promise<string[]>;
  /** Hands over the saved keys, or has the service forget them. */
  keep: (provider: string, isKept: boolean) => Promise<void>;
  /** After the saved keys have changed. */
  follow: (provider: string) => Promise<void>;
};

type Options = Pick<MainProcessQuestions, 'storeAccounts'> & {
  accessToken: ReturnType<typeof createTokenSource>;
  cloud: Cloud;
};

export function createKeysInCloud({ storeAccounts, accessToken, cloud }: Options): KeysInCloud {
  async function call<Input extends object, Reply>(
    route: Route<Input, Reply>,
    input: NoInfer<Input>,
  ): Promise<Reply> {
    const reply = await cloud({
      ...requestOf(route, input),
      accessToken: await accessToken(),
      // They are the owner's own, whatever team is in use.
      workspaceId: null,
      failure: 'The cloud did not answer',
    });
    return reply as Reply;
  }

  const savedKeys = async (provider: string) => {
    const { email: ownerEmail } = identityFromToken(await accessToken());
    return storeAccounts({ provider: provider as keyof KeptKeys, ownerEmail });
  };

  const list = () => call(keptKeyRoutes.listProviders, {});

  async function keep(provider: string, isKept: boolean): Promise<void> {
    const keys = isKept ? await savedKeys(provider) : [];
    if (keys.length > 0) await call(keptKeyRoutes.saveKeys, { provider, keys });
    else await call(keptKeyRoutes.removeKeys, { provider });
  }

  return {
    list,
    keep,
    follow: async (provider) => {
      try {
        const kept: readonly string[] = await list();
        if (kept.includes(provider)) await keep(provider, true);
      } catch (error) {
        // What was asked for is done, here.
        addNotice(
          `Your ${providerLabel(provider)} key has changed on this computer alone. If Launchmate uses it in the cloud, switch that off and on again under Connections. ${errorMessage(error)}`,
        );
      }
    },
  };
}
