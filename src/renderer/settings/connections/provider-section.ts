import { isAdNetwork } from '#common/ad-connections.ts';

const MEDIA_PROVIDERS = ['fal', 'elevenlabs'];

/** The section of the settings that keeps a provider's account. */
export function sectionOfProvider(provider: string): 'cloud-ads' | 'connections' | 'ugc' {
  if (isAdNetwork(provider)) return 'cloud-ads';
  return MEDIA_PROVIDERS.includes(provider) ? 'ugc' : 'connections';
}
