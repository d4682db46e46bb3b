/** Answers the co-founder from the analytics that the screens show. */

import type { AnalyticsSourceConfig } from '#bridge/application.ts';
import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import type { AnalyticsSource } from './analytics-source.ts';

type Options = Pick<MainProcessQuestions, 'coreApi' | 'accessToken'> & {
  /** Whether a hosted service is configured. */
  isHosted: boolean;
  source: AnalyticsSource;
};

const isOwnServer = ({ mode, baseUrl }: AnalyticsSourceConfig): boolean =>
  mode === 'self-host' && baseUrl !== null;

export function createAnalyticsReads({
  coreApi,
  accessToken,
  isHosted,
  source,
}: Options): Pick<MainProcessQuestions, 'hasAnalytics' | 'analytics'> {
  return {
    async hasAnalytics() {
      const config = await source.getAnalyticsSource();
      return isOwnServer(config) ? config.hasToken : isHosted;
    },
    async analytics({ ownerEmail, path }) {
      // Fails for anybody but the signed-in owner.
      await accessToken({ ownerEmail });
      const config = await source.getAnalyticsSource();
      return isOwnServer(config)
        ? source.callSelfHostAnalytics({ method: 'GET', path: `/v1${path}` })
        : coreApi({ method: 'GET', path });
    },
  };
}
