/** The profiles as a block of a prompt. */

import {
  APP_PATCH_FIELDS,
  type AppProfile,
  COMPANY_PATCH_FIELDS,
  type CompanyProfile,
  type ProfileField,
  profileFieldToText,
} from '#common/company-profile.ts';
import type { CompanyContext } from './profiles.ts';

const LABELS: Readonly<Record<Exclude<ProfileField, 'constraints' | 'doNotTouch'>, string>> = {
  companyName: 'Name',
  oneLiner: 'In one line',
  website: 'Website',
  stage: 'Stage',
  teamSize: 'Team size',
  businessModel: 'Business model',
  primaryMarkets: 'Primary markets',
  mission: 'Mission',
  companyValues: 'Values',
  icp: 'Ideal customer',
  positioning: 'Positioning',
  differentiators: 'What sets it apart',
  brandVoice: 'Brand voice',
  productOneLiner: 'In one line',
  targetUser: 'Target user',
  coreJobs: 'What people use it for',
  monetization: 'Monetization',
  pricingSummary: 'Pricing',
  keyDifferentiators: 'What sets it apart',
  knownWeaknesses: 'Known weaknesses',
  roadmapFocus: 'Roadmap focus',
};

const DRAFT_NOTE =
  'An unreviewed draft: the owner has not confirmed what follows here, so treat it as a guess where your data differs.';

/** Empty when the owner told nothing. */
export function formatCompanyContextForContext({ company, app }: CompanyContext): string {
  // Only the owner writes these, so they hold also while the rest is a draft.
  const rules = [...(company?.constraints ?? []), ...(app?.doNotTouch ?? [])];
  const blocks = [
    profileBlock('### The company', company, COMPANY_PATCH_FIELDS),
    profileBlock('### This app', app, APP_PATCH_FIELDS),
    rules.length > 0 &&
      ['### Rules never to break', ...rules.map((rule) => `- ${rule}`)].join('\n'),
  ].filter(Boolean);
  return blocks.length > 0 ? `\n\n## Company and app profile\n${blocks.join('\n\n')}` : '';
}

function profileBlock(
  heading: string,
  profile: CompanyProfile | AppProfile | null,
  fields: readonly ProfileField[],
): string | null {
  const linesOf = (isDrafted: boolean) =>
    fields.flatMap((field) => {
      if (field === 'constraints' || field === 'doNotTouch') return [];
      if (profile?.draftedFields.includes(field) !== isDrafted) return [];
      const text = profileFieldToText(profile, field).trim().replaceAll('\n', '; ');
      return text ? `- ${LABELS[field]}: ${text}` : [];
    });
  const [confirmed, drafted] = [linesOf(false), linesOf(true)];
  if (confirmed.length + drafted.length === 0) return null;
  return [heading, ...confirmed, ...(drafted.length > 0 ? [DRAFT_NOTE, ...drafted] : [])].join(
    '\n',
  );
}

/** Roughly what a text costs in a prompt. */
export function estimateContextTokens(text: string): number {
  return Math.ceil(text.length / 4);
}
