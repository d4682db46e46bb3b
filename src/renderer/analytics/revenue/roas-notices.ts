/** What a return on ad spend can't be told without. */

import type { ChannelRoasSection, RoasReport } from '#common/analytics.ts';
import { formatCurrencyAmount, formatNumber } from '#renderer/ui/formatters.ts';

/** Plain words are no warning. */
export type RoasNotice = { text: string; isWarning: boolean } | null;

const cents = (amount: number) => Math.round(amount * 100) / 100;

/** Null for several currencies, or one that the service can't tell. */
const knownCurrency = (currency: string | null): string | null =>
  currency && !['MIXED', 'XXX'].includes(currency) ? currency : null;

/** Amounts of a currency that isn't known are plain numbers. */
export function spendFormat(currency: string | null): (amount: number) => string {
  const known = knownCurrency(currency);
  return (amount) => (known ? formatCurrencyAmount(amount, known) : formatNumber(cents(amount)));
}

const mismatchText = (currency: string | null) =>
  `Revenue is in USD and spend is in ${knownCurrency(currency) ?? 'an unknown currency'}, so ROAS isn't calculated.`;

export function appleNotice({ appleAds, currency, currencyMismatch }: RoasReport): RoasNotice {
  if (!appleAds.connected) {
    const text =
      'Connect Apple Search Ads in Integrations to see spend and ROAS. Until then this shows the installs and revenue the SDK attributed to each Apple Search Ads campaign.';
    return { text, isWarning: false };
  }
  if (appleAds.error) {
    const text = `Couldn't load spend from Apple Search Ads: ${appleAds.error}`;
    return { text, isWarning: true };
  }
  return currencyMismatch ? { text: mismatchText(currency), isWarning: true } : null;
}

export function channelNotice(
  { connected, error, currency, currencyMismatch }: ChannelRoasSection,
  label: string,
): RoasNotice {
  if (!connected) {
    const text = `Connect ${label} in Integrations to see spend and ROAS. Until then this shows the installs and revenue of your ${label} smart links.`;
    return { text, isWarning: false };
  }
  if (error) return { text: `Couldn't load spend from ${label}: ${error}`, isWarning: true };
  return currencyMismatch ? { text: mismatchText(currency), isWarning: true } : null;
}

/** Which campaigns and links still lack each other; empty for none. */
export function unlinkedText(
  { unlinked, linksWithoutCampaignId: links, currency }: ChannelRoasSection,
  label: string,
): string {
  const spend = spendFormat(currency)(unlinked.spend);
  const { campaigns } = unlinked;
  return [
    campaigns === 1 && `1 campaign with ${spend} spend has no smart link for this app.`,
    campaigns > 1 &&
      `${formatNumber(campaigns)} campaigns with ${spend} spend have no smart link for this app.`,
    links === 1 && `1 ${label} link has no campaign id yet; add it in Smart links.`,
    links > 1 &&
      `${formatNumber(links)} ${label} links have no campaign id yet; add it in Smart links.`,
  ]
    .filter(Boolean)
    .join(' ');
}

export const isShownChannel = (section: ChannelRoasSection): boolean =>
  section.connected || section.rows.length > 0 || section.linksWithoutCampaignId > 0;
