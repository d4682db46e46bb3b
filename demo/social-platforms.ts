/** Platforms that only the hosted service reaches, as far as posts go. Each wants something to look at. */

import { type SocialPlatformId, socialPlatformName } from '#common/social-platforms.ts';
import type { PlatformClient } from '#integrations/social/platform.ts';

const platform = (id: SocialPlatformId): PlatformClient<unknown> => ({
  readProfile: async () => ({ id: `lanternrow-${id}`, name: `lanternrow.${id}` }),
  publish: async (_keys, { name }, { media }) => {
    if (media.length === 0) {
      throw new Error(`${socialPlatformName(id)} takes no post without a picture or video.`);
    }
    return `https://www.${id}.com/${name}/${Date.now()}`;
  },
});

export const HOSTED_PLATFORMS = {
  instagram: platform('instagram'),
  tiktok: platform('tiktok'),
  pinterest: platform('pinterest'),
};
