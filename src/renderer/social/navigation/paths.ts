/** Places within the social area, written as the paths of the dashboard on the web. */

import { dayKey } from '#renderer/app-stores/calendar-days.ts';

export const SOCIAL_MEDIA_HREF = '/dashboard/social-media';

export type SocialNavTarget = {
  section: 'hub' | 'compose' | 'post-edit' | 'platform';
  /** Of `post-edit`. */
  postId?: string;
  /** Of `platform`, as it stood in the path. */
  platform?: string;
  /** The path's query. */
  search?: Record<string, string>;
};

/** Null for a path outside the area. */
export function parseSocialMediaPath(path: string): SocialNavTarget | null {
  const [name = '', ...query] = path.split('?');
  if (!name.startsWith(SOCIAL_MEDIA_HREF)) return null;
  const parameters = Object.fromEntries(new URLSearchParams(query.join('?')));
  const search = Object.keys(parameters).length > 0 && { search: parameters };
  const rest = name.slice(SOCIAL_MEDIA_HREF.length).replace(/^\//, '');
  const [segment, id, subsegment] = rest.split('/');
  if (segment === 'compose') return { section: 'compose', ...search };
  if (segment === 'posts' && id && subsegment === 'edit') {
    return { section: 'post-edit', postId: id, ...search };
  }
  if (segment === 'accounts') {
    return id ? { section: 'platform', platform: id, ...search } : { section: 'hub' };
  }
  return { section: 'hub', ...search };
}

type ComposeOptions = {
  postId?: string | undefined;
  platform?: string;
  /** An account's id. */
  account?: string;
  /** To the minute. */
  at?: Date;
  day?: Date | string;
};

export function socialComposeHref({ postId, platform, account, at, day }: ComposeOptions = {}) {
  const query = new URLSearchParams();
  if (postId) query.set('postId', postId);
  if (platform) query.set('platform', platform);
  if (account) query.set('account', account);
  if (at) query.set('at', localMinute(at));
  else if (day) query.set('day', typeof day === 'string' ? day : dayKey(day));
  const path = `${SOCIAL_MEDIA_HREF}/compose`;
  return query.size > 0 ? `${path}?${query}` : path;
}

/** As fields for a date and time have it. */
export const localMinute = (time: Date): string =>
  `${dayKey(time)}T${time.toTimeString().slice(0, 5)}`;

export const platformHref = (platform: string): string =>
  `${SOCIAL_MEDIA_HREF}/accounts/${platform}`;

export const slideEditorHref = (postId: string): string =>
  `${SOCIAL_MEDIA_HREF}/posts/${postId}/edit`;
