/** A smart link as its form has it, and as it is sent. */

import type { SmartLink, SmartLinkInput } from '#common/analytics.ts';
import { CLICK_ID_PARAM, channelLabel } from '../labels.ts';

/** Empty texts stand for what isn't set. */
export type LinkForm = {
  name: string;
  campaign: string;
  channel: string | null;
  externalId: string;
  iosUrl: string;
  androidUrl: string;
  deepLink: string;
  webUrl: string;
};

/** What every new link of an app begins with. */
export type LinkDefaults = Pick<LinkForm, 'iosUrl' | 'androidUrl'>;

export function toForm(link: SmartLink | null, defaults: LinkDefaults): LinkForm {
  return {
    name: link?.name ?? '',
    campaign: link?.campaign ?? '',
    channel: link?.channel ?? null,
    externalId: link?.externalId ?? '',
    iosUrl: link ? (link.iosUrl ?? '') : defaults.iosUrl,
    androidUrl: link ? (link.androidUrl ?? '') : defaults.androidUrl,
    deepLink: link?.deepLink ?? '',
    webUrl: link?.webUrl ?? '',
  };
}

const given = (text: string) => (text.trim() ? text : null);

export const toInput = (form: LinkForm): SmartLinkInput => ({
  ...form,
  externalId: given(form.externalId),
  iosUrl: given(form.iosUrl),
  androidUrl: given(form.androidUrl),
  deepLink: given(form.deepLink),
  webUrl: given(form.webUrl),
});

export const isAdChannel = (channel: string | null): boolean => channel?.endsWith('_ads') ?? false;

export function externalIdHint(channel: string | null): string {
  if (!channel) return 'Optional. For ad links, the campaign id; for posts, the post URL or id.';
  if (channel === 'apple_ads') return 'The Apple Ads campaign id.';
  if (!isAdChannel(channel)) return 'The post URL or id.';
  const parameter = CLICK_ID_PARAM[channel];
  const told = `${channelLabel(channel)} adds ${parameter} to the URL; Orvanta keeps it for ad signals.`;
  return parameter ? `The campaign id, for ROAS. ${told}` : 'The campaign id, for ROAS.';
}
