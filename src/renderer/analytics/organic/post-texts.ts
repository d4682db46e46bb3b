/** What a post is called, and what its smart link begins with. */

import type { OrganicPost } from '#common/analytics.ts';
import { shortText } from '#common/short-text.ts';
import { channelLabel } from '../labels.ts';

const LONGEST_NAME = 60;

export const postTitle = ({ text, url, externalId }: OrganicPost): string =>
  text?.trim().split('\n')[0] || url || externalId || 'Untitled post';

export const nameFor = (post: OrganicPost): string => {
  const channel = channelLabel(post.channel) ?? post.channel;
  return shortText(`${channel}: ${postTitle(post)}`, LONGEST_NAME);
};

/** Only of letters, digits and hyphens. */
export function campaignFor(post: OrganicPost): string {
  const words = postTitle(post)
    .normalize('NFKD')
    .toLowerCase()
    .split(/[^a-z0-9]+/)
    .filter(Boolean);
  return [post.channel, ...words.slice(0, 4)].join('-');
}

/** By it the service knows to which post a link belongs. */
export const referenceOf = ({ url, externalId }: OrganicPost): string | null => url || externalId;

/** Posts from elsewhere have no id of their own. */
export const postKey = ({ id, link, url, externalId }: OrganicPost): string =>
  String(id ?? link?.id ?? url ?? externalId);
