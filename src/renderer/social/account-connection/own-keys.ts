import { isOwnKeyPlatform, type OwnKeyPlatform } from '#common/social-credentials.ts';
import { hostedService } from '#renderer/data/bridge.ts';

/** Consent pages need the hosted service; without it the owner pastes keys. */
export const takesOwnKeys = (platform: string): platform is OwnKeyPlatform =>
  hostedService().isLocal && isOwnKeyPlatform(platform);
