/** The rules of a persona's record, and what every prompt repeats so that it stays the same person. */

import { asArray, asRecord, asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ELEVENLABS_VOICES } from '#common/media-models/voices.ts';
import {
  CAMERA_FIELDS,
  DEFAULT_CAMERA_HABITS,
  IDENTITY_FIELDS,
  PERSONA_STATUSES,
  type Persona,
  type PersonaStatus,
  STYLE_FIELDS,
  type VoiceProfile,
} from '#common/persona.ts';
import { cutText } from '#common/short-text.ts';
import { MediaJobError } from './errors.ts';

/** A persona as tables keep it; the members are the columns. */
type PersonaRow = LooseRecord;

/** What a create or update sets; a member that is left out stays as it is. */
export type PersonaInput = { [Field in keyof Persona]?: unknown };

/** Its keys are written as prompts print them. */
export type CreatorLock = {
  creator: string;
  identity_lock: Record<string, string>;
  signature_details: string[];
  imperfections: string[];
  camera_habits: Record<string, string>;
  never_change: string[];
};

type DeliveryNotes = {
  tone?: string;
  accent?: string;
  verbal_habits?: string[];
  personality?: string;
};

const MAX_NAME_CHARS = 60;
const MAX_TEXT_CHARS = 4000;
const MAX_DETAIL_CHARS = 300;

const LONG_TEXTS = ['bio', 'story', 'personality', 'appearance', 'voice'] as const;

const NEVER_CHANGE = ['face', 'hair', 'signature details', 'skin texture'];

/** On one line and no longer than `max`; empty for what is no text. */
export const cleanText = (value: unknown, max = MAX_DETAIL_CHARS): string =>
  cutText((asText(value) ?? '').replace(/\s+/g, ' ').trim(), max);

export function sanitizeList(list: unknown, maxItems = 12, maxLen = 120): string[] {
  const items = asArray(list).map((item) => cleanText(item, maxLen));
  return [...new Set(items.filter(Boolean))].slice(0, maxItems);
}

/** Only the listed members, and of these only those that say something. */
export function cleanMembers<Key extends string>(
  raw: unknown,
  keys: readonly Key[],
): Partial<Record<Key, string>> {
  const record = fieldsOf(raw);
  const members = keys.map((key) => [key, cleanText(record[key])] as const);
  return Object.fromEntries(members.filter(([, text]) => text)) as Partial<Record<Key, string>>;
}

function sanitizeVoiceProfile(raw: unknown): VoiceProfile {
  const verbalHabits = sanitizeList(fieldsOf(raw).verbalHabits, 8);
  return {
    ...cleanMembers(raw, ['tone', 'accent']),
    ...(verbalHabits.length > 0 && { verbalHabits }),
  };
}

const formatsOf = (raw: unknown) => sanitizeList(raw, 8, 60);

const textsOf = (list: unknown): string[] =>
  asArray(list).filter((item) => typeof item === 'string');

export function personaFromRow(row: PersonaRow): Persona {
  const text = (column: string) => asText(row[column]) ?? '';
  return {
    id: text('id'),
    ownerEmail: text('owner_email'),
    appId: asText(row.app_id),
    name: text('name'),
    status: PERSONA_STATUSES.find((status) => status === row.status) ?? 'draft',
    bio: text('bio'),
    story: text('story'),
    personality: text('personality'),
    appearance: text('appearance'),
    voice: text('voice'),
    voiceId: asText(row.voice_id),
    style: fieldsOf(row.style),
    identity: cleanMembers(row.identity, IDENTITY_FIELDS),
    signatureDetails: sanitizeList(row.signature_details),
    imperfections: sanitizeList(row.imperfections),
    cameraHabits: cleanMembers(row.camera_habits, CAMERA_FIELDS),
    voiceProfile: sanitizeVoiceProfile(row.voice_profile),
    neverChange: sanitizeList(row.never_change),
    lane: text('lane'),
    formats: formatsOf(row.formats),
    contentPillars: textsOf(row.content_pillars),
    platforms: textsOf(row.platforms),
    referenceAssetIds: textsOf(row.reference_asset_ids),
    folderId: asText(row.folder_id),
    createdAt: text('created_at'),
    updatedAt: text('updated_at'),
  };
}

type VoiceCheck = (voiceId: string) => boolean;

export const isStockVoice: VoiceCheck = (voiceId) =>
  ELEVENLABS_VOICES.some(({ id }) => id === voiceId);

const refuse = (message: string, code: string) => new MediaJobError(message, code, 400);

/** How each member becomes its column's value, in the order in which faults are told. */
const COLUMNS: readonly {
  field: keyof Persona;
  column: string;
  read: (value: unknown, isValidVoice: VoiceCheck) => unknown;
}[] = [
  { field: 'name', column: 'name', read: nameOf },
  { field: 'appId', column: 'app_id', read: (value) => plainText(value) || null },
  { field: 'status', column: 'status', read: statusOf },
  ...LONG_TEXTS.map((field) => ({
    field,
    column: field,
    read: (value: unknown) => longText(value, field),
  })),
  { field: 'voiceId', column: 'voice_id', read: voiceOf },
  { field: 'style', column: 'style', read: styleOf },
  { field: 'identity', column: 'identity', read: (raw) => cleanMembers(raw, IDENTITY_FIELDS) },
  {
    field: 'cameraHabits',
    column: 'camera_habits',
    read: (raw) => cleanMembers(raw, CAMERA_FIELDS),
  },
  { field: 'voiceProfile', column: 'voice_profile', read: (raw) => sanitizeVoiceProfile(raw) },
  { field: 'signatureDetails', column: 'signature_details', read: (raw) => sanitizeList(raw) },
  { field: 'imperfections', column: 'imperfections', read: (raw) => sanitizeList(raw) },
  { field: 'neverChange', column: 'never_change', read: (raw) => sanitizeList(raw) },
  { field: 'formats', column: 'formats', read: (raw) => formatsOf(raw) },
  {
    field: 'lane',
    column: 'lane',
    read: (value) => cutText(plainText(value).trim(), 120) || null,
  },
  {
    field: 'contentPillars',
    column: 'content_pillars',
    read: (raw) => asArray(raw).map(plainText).slice(0, 12),
  },
  {
    field: 'platforms',
    column: 'platforms',
    read: (raw) => asArray(raw).map(plainText).slice(0, 8),
  },
];

/** The columns that an input sets, for a new persona as for a change of one. */
export function personaInputToRow(
  input: PersonaInput,
  { isValidVoice = isStockVoice }: { isValidVoice?: VoiceCheck } = {},
): PersonaRow {
  return Object.fromEntries(
    COLUMNS.filter(({ field }) => input[field] !== undefined).map(({ field, column, read }) => [
      column,
      read(input[field], isValidVoice),
    ]),
  );
}

function plainText(value: unknown): string {
  return value === null || value === undefined ? '' : String(value);
}

function nameOf(value: unknown): string {
  const name = plainText(value).trim();
  if (name && name.length <= MAX_NAME_CHARS) return name;
  throw refuse('name must be 1–60 characters', 'INVALID_NAME');
}

function statusOf(value: unknown): PersonaStatus {
  const status = PERSONA_STATUSES.find((one) => one === value);
  if (status) return status;
  throw refuse('status must be draft, active or archived', 'INVALID_STATUS');
}

function longText(value: unknown, field: string): string {
  const text = plainText(value);
  if (text.length <= MAX_TEXT_CHARS) return text;
  throw refuse(`${field} is too long`, 'FIELD_TOO_LONG');
}

function voiceOf(value: unknown, isValidVoice: VoiceCheck): string | null {
  const voiceId = plainText(value).trim();
  if (!voiceId) return null;
  if (isValidVoice(voiceId)) return voiceId;
  throw refuse('Pick one of the listed voices', 'INVALID_VOICE');
}

function styleOf(raw: unknown): LooseRecord {
  const style = asRecord(raw) ?? {};
  const members = STYLE_FIELDS.map(
    (key) => [key, cutText(plainText(style[key]), MAX_DETAIL_CHARS)] as const,
  );
  return Object.fromEntries(members.filter(([, text]) => text));
}

const asPromptKey = (key: string) => key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

export function buildCreatorLock(persona: Persona): CreatorLock {
  const identity = Object.entries(cleanMembers(persona.identity, IDENTITY_FIELDS));
  const appearance = cleanText(persona.appearance, 600);
  const neverChange = sanitizeList(persona.neverChange);
  return {
    creator: cleanText(persona.name, MAX_NAME_CHARS) || 'the creator',
    identity_lock:
      identity.length === 0 && appearance
        ? { appearance }
        : Object.fromEntries(identity.map(([key, text]) => [asPromptKey(key), text])),
    signature_details: sanitizeList(persona.signatureDetails),
    imperfections: sanitizeList(persona.imperfections),
    camera_habits: {
      ...DEFAULT_CAMERA_HABITS,
      ...cleanMembers(persona.cameraHabits, CAMERA_FIELDS),
    },
    never_change: neverChange.length > 0 ? neverChange : NEVER_CHANGE,
  };
}

/** How the persona speaks. */
export function deliveryNotes({ voiceProfile, personality }: Persona): DeliveryNotes {
  const habits = voiceProfile.verbalHabits ?? [];
  const character = cleanText(personality);
  return {
    ...cleanMembers(voiceProfile, ['tone', 'accent']),
    ...(habits.length > 0 && { verbal_habits: habits }),
    ...(character && { personality: character }),
  };
}
