import { hostedService } from '#renderer/data/bridge.ts';

/** What a scan costs the owner; null where the hosted service pays for it. */
export const scanCosts = (): string | null =>
  hostedService().isLocal
    ? 'A scan asks about 100 questions through your own DataForSEO account, usually for less than a dollar, and your model reads the answers.'
    : null;
