/** Sign-in and the hosted service, for pages. */

import type { HostedService } from '#bridge/hosted-service.ts';
import type { AuthStorage } from '#main/account/auth-storage.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { createSignIn } from '#main/account/sign-in.ts';
import type { Desktop } from '#shell/desktop.ts';
import type { RequestHandlers } from './register.ts';

type Services = {
  hostedService: HostedService;
  hostedApi: HostedApi;
  authStorage: AuthStorage;
  desktop: Desktop;
};

export function hostedServiceRequests(services: Services) {
  const { hostedService, hostedApi, authStorage, desktop } = services;
  return {
    ...authStorage,
    loginWithOAuth: createSignIn({ hostedService, openLink: desktop.openLink }),
    callAuthenticatedApi: hostedApi.callAuthenticatedApi,
    syncStoreListing: hostedApi.syncStoreListing,
    getKeywordTrends: hostedApi.getKeywordTrends,
    getKeywordRanks: hostedApi.getKeywordRanks,
    getKeywordRanksHistory: hostedApi.getKeywordRanksHistory,
  } satisfies Partial<RequestHandlers>;
}
