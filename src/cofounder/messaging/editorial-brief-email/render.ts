/** Gathers what the dark layout shows of an owner's app, and renders it. */

import { createElement } from 'react';
import { EMAIL_BRAND } from '#server/email/brand.ts';
import { renderEmail } from '#server/email/layout.ts';
import { optional } from '#server/optional.ts';
import { briefHeroLabels } from '../brief-dates.ts';
import {
  type DataSourceLine,
  loadAppIconUrls,
  loadDataSourceLines,
  loadOwnerTimezone,
} from '../brief-email-content.ts';
import {
  type BriefEmailProps,
  buildCofounderBriefPreview,
  callToActionLabel,
  DAILY_BRIEFING,
  titleOf,
} from '../brief-email-words.ts';
import { briefArtCredit, pickBriefArt } from '../brief-hero/paintings.ts';
import { CofounderEditorialEmail, type EditorialHero } from './document.ts';

export async function renderEditorial(
  { toEmail, appId }: { toEmail: string; appId: string },
  props: BriefEmailProps,
): Promise<string> {
  const { hero, icons, sources } = await loadEditorialEmailContext(toEmail, [appId], appId);
  const { dashboardUrl = EMAIL_BRAND.cofounderUrl, cadenceLabel = DAILY_BRIEFING } = props;
  const email = createElement(CofounderEditorialEmail, {
    title: titleOf(props),
    preview: buildCofounderBriefPreview(props),
    hero,
    apps: [{ ...props, appIconUrl: icons.get(appId) ?? null, cadenceLabel }],
    approvals: props.pendingApprovals,
    sources,
    cta: { href: dashboardUrl, label: callToActionLabel(props) },
    repliesReachCofounder: props.repliesReachCofounder ?? false,
    unconnected: props.unconnected ?? [],
  });
  return (await renderEmail(email)).html;
}

type EditorialEmailContext = {
  hero: EditorialHero;
  icons: ReadonlyMap<string, string>;
  sources: readonly DataSourceLine[];
};

/** The same seed shows one painting all day in the owner's time zone. */
export async function loadEditorialEmailContext(
  ownerEmail: string,
  appIds: readonly string[],
  seed: string,
): Promise<EditorialEmailContext> {
  const timezone = await loadOwnerTimezone(ownerEmail);
  const labels = briefHeroLabels(new Date(), timezone);
  const art = pickBriefArt(`${labels.dateKey}:${seed}`);
  const drawing = import('../brief-hero/stored-picture.ts').then(({ ensureBriefHeroUrl }) =>
    ensureBriefHeroUrl(labels, art),
  );
  const [url, icons, sources] = await Promise.all([
    optional('the picture of a briefing', null, drawing),
    loadAppIconUrls(ownerEmail, appIds),
    loadDataSourceLines(ownerEmail, timezone),
  ]);
  return { hero: { url, ...labels, credit: briefArtCredit(art) }, icons, sources };
}
