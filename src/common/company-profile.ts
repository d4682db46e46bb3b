/** What the owner says about the company, and about each app: the fields, and what text they take. */

import { capitalized } from './capitalized.ts';

export const PROFILE_STAGES = ['idea', 'pre_launch', 'launched', 'scaling'] as const;
export const PROFILE_BUSINESS_MODELS = [
  'subscription',
  'iap',
  'paid',
  'ads',
  'b2b',
  'mixed',
] as const;

/** What a suggestion may change, in the order of the screens. */
export const COMPANY_PATCH_FIELDS = [
  'companyName',
  'oneLiner',
  'website',
  'stage',
  'teamSize',
  'businessModel',
  'primaryMarkets',
  'mission',
  'companyValues',
  'icp',
  'positioning',
  'differentiators',
  'brandVoice',
  'constraints',
] as const;
export const APP_PATCH_FIELDS = [
  'productOneLiner',
  'targetUser',
  'coreJobs',
  'monetization',
  'pricingSummary',
  'keyDifferentiators',
  'knownWeaknesses',
  'roadmapFocus',
  'doNotTouch',
] as const;

export type CompanyField = (typeof COMPANY_PATCH_FIELDS)[number];
export type AppField = (typeof APP_PATCH_FIELDS)[number];
export type ProfileField = CompanyField | AppField;

const LIST_FIELDS = [
  'primaryMarkets',
  'companyValues',
  'differentiators',
  'constraints',
  'coreJobs',
  'keyDifferentiators',
  'knownWeaknesses',
  'doNotTouch',
] as const;

export type ListField = (typeof LIST_FIELDS)[number];

export type FieldValues<Field extends ProfileField> = {
  [Key in Field]: Key extends ListField
    ? string[]
    : Key extends 'teamSize'
      ? number | null
      : string | null;
};

/** A draft that the agent filled in waits for the owner's confirmation. */
export type ProfileSource = 'user' | 'auto_draft';

export type ProfileRecord = {
  ownerEmail: string;
  source: ProfileSource;
  /** Null while a part of it is a draft. */
  confirmedAt: string | null;
  /** What the owner hasn't confirmed. */
  draftedFields: ProfileField[];
  createdAt: string;
  updatedAt: string;
};

export type CompanyProfile = ProfileRecord & FieldValues<CompanyField>;
export type AppProfile = ProfileRecord & FieldValues<AppField> & { appId: string };

const CHOICES: Readonly<Partial<Record<ProfileField, readonly string[]>>> = {
  stage: PROFILE_STAGES,
  businessModel: PROFILE_BUSINESS_MODELS,
};

export function isListField(field: ProfileField): boolean {
  return LIST_FIELDS.some((one) => one === field);
}

/** `primaryMarkets` reads "Primary markets". */
export function wordsOfField(field: string): string {
  const words = field.replace(/([a-z\d])([A-Z])/g, '$1 $2').toLowerCase();
  return capitalized(words);
}

/** Lists have one entry a line. */
export function profileFieldToText(profile: object | null, field: ProfileField): string {
  const value: unknown = profile && Reflect.get(profile, field);
  return Array.isArray(value) ? value.join('\n') : String(value ?? '');
}

/** The field's value, or undefined when the text doesn't fit. */
export function profileFieldFromText(
  field: ProfileField,
  text: string,
): string | number | string[] | undefined {
  const value = text.trim();
  if (isListField(field)) {
    const entries = value.split(field === 'primaryMarkets' ? /[\n,]/ : '\n');
    return entries.map((entry) => entry.trim()).filter(Boolean);
  }
  if (field === 'teamSize') {
    const digits = /\d+/.exec(value.replace(/(?<=\d),(?=\d{3})/g, ''))?.[0];
    return digits ? Number(digits) : undefined;
  }
  const choices = CHOICES[field];
  if (!choices) return value;
  return choices.find((choice) => choice === value.toLowerCase().replace(/[\s-]+/g, '_'));
}
