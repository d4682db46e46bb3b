/** The partner's words for what Meta names otherwise. */

import {
  asArray,
  asRecord,
  fieldsOf,
  type LooseRecord,
  trimmedText,
} from '#common/loose-values.ts';
import { invalidInput } from '../transport.ts';

export const zernioMetaStatus = (...statuses: unknown[]): string | undefined =>
  statuses.map(trimmedText).find(Boolean)?.toUpperCase();

/** Of several words for one objective the partner knows the first. */
const OBJECTIVES: Readonly<Record<string, string>> = {
  awareness: 'OUTCOME_AWARENESS',
  traffic: 'OUTCOME_TRAFFIC',
  engagement: 'OUTCOME_ENGAGEMENT',
  video_views: 'OUTCOME_ENGAGEMENT',
  lead_generation: 'OUTCOME_LEADS',
  leads: 'OUTCOME_LEADS',
  conversions: 'OUTCOME_SALES',
  sales: 'OUTCOME_SALES',
  app_promotion: 'OUTCOME_APP_PROMOTION',
};

export const zernioGoalToMetaObjective = (goal: string): string => OBJECTIVES[goal] ?? goal;

export function metaObjectiveToZernioGoal(objective: string): string {
  const wanted = zernioGoalToMetaObjective(objective);
  const found = Object.keys(OBJECTIVES).find((goal) => OBJECTIVES[goal] === wanted);
  if (found) return found;
  throw invalidInput('META_OBJECTIVE_UNKNOWN', `"${objective}" is no objective of a campaign.`);
}

/** Leaves out what isn't there, empty lists too. */
export const givenOf = (record: LooseRecord): LooseRecord =>
  Object.fromEntries(
    Object.entries(record).filter(
      ([, value]) =>
        value !== undefined &&
        value !== null &&
        value !== '' &&
        !(Array.isArray(value) && value.length === 0),
    ),
  );

const DISTANCE_UNITS = ['mile', 'kilometer'];

function placeOf(entry: unknown): LooseRecord[] {
  const { key, id, name, radius, distance_unit: unit } = fieldsOf(entry);
  const known = key ?? id;
  if (!known) return [];
  const isFar = typeof radius === 'number' && radius > 0;
  return [
    givenOf({
      key: String(known),
      name,
      radius: isFar ? radius : undefined,
      distance_unit: DISTANCE_UNITS.find((one) => one === unit),
    }),
  ];
}

function interestOf(entry: unknown): LooseRecord[] {
  const { id, name } = fieldsOf(entry);
  return id ? [{ id: String(id), name: String(name ?? id) }] : [];
}

const numberIn = (...values: unknown[]) => values.find((value) => typeof value === 'number');

function genderOf({ gender, genders }: LooseRecord): string | undefined {
  const named = ['male', 'female', 'all'].find((one) => one === gender);
  const [only, ...others] = asArray(genders);
  if (named || others.length > 0) return named;
  return only === 1 ? 'male' : only === 2 ? 'female' : undefined;
}

/** Meta's nested record of whom to reach, as the flat one of the partner. */
export function graphTargetingToZernioFlat(targeting: LooseRecord): LooseRecord {
  const places = asRecord(targeting.geo_locations) ?? targeting;
  const specs = [targeting, ...asArray(targeting.flexible_spec).map(fieldsOf)];
  return givenOf({
    countries: asArray(places.countries ?? targeting.countries),
    cities: asArray(places.cities).flatMap(placeOf),
    regions: asArray(places.regions).flatMap(placeOf),
    ageMin: numberIn(targeting.age_min, targeting.ageMin),
    ageMax: numberIn(targeting.age_max, targeting.ageMax),
    gender: genderOf(targeting),
    interests: specs.flatMap(({ interests }) => asArray(interests).flatMap(interestOf)),
  });
}

/** By the partner's names, of which Meta has its own. */
const PROMOTED = {
  pixelId: 'pixel_id',
  customEventType: 'custom_event_type',
  customEventStr: 'custom_event_str',
  customConversionId: 'custom_conversion_id',
  applicationId: 'application_id',
  objectStoreUrl: 'object_store_url',
  pageId: 'page_id',
  productSetId: 'product_set_id',
};

export const promotedObjectOf = (object: LooseRecord): LooseRecord =>
  givenOf(
    Object.fromEntries(
      Object.entries(PROMOTED).map(([name, metaName]) => [name, object[name] ?? object[metaName]]),
    ),
  );
