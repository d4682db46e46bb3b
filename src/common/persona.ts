/** A persona: a made-up creator whose face, build and voice stay the same in every video. */

export const PERSONA_STATUSES = ['draft', 'active', 'archived'] as const;
export type PersonaStatus = (typeof PERSONA_STATUSES)[number];

export const STYLE_FIELDS = ['camera', 'setting', 'lighting', 'wardrobe'] as const;

export const IDENTITY_FIELDS = [
  'ageAppearance',
  'face',
  'eyes',
  'brows',
  'skin',
  'hair',
  'bodyBuild',
] as const;

export const CAMERA_FIELDS = ['device', 'lens', 'distance', 'height', 'processing'] as const;

type PersonaStyle = Partial<Record<(typeof STYLE_FIELDS)[number], string>>;
export type PersonaIdentity = Partial<Record<(typeof IDENTITY_FIELDS)[number], string>>;
type CameraHabits = Partial<Record<(typeof CAMERA_FIELDS)[number], string>>;
export type VoiceProfile = { tone?: string; accent?: string; verbalHabits?: string[] };

/** What the camera does for a persona that says nothing else. */
export const DEFAULT_CAMERA_HABITS: Readonly<Required<CameraHabits>> = {
  device: 'front-facing smartphone camera',
  lens: '24-28mm equivalent',
  distance: "arm's length",
  height: 'slightly above eye level',
  processing: 'subtle HDR, mild phone sharpening, no beauty filter',
};

export type Persona = {
  id: string;
  ownerEmail: string;
  /** Null when the persona posts about all apps. */
  appId: string | null;
  name: string;
  status: PersonaStatus;
  bio: string;
  story: string;
  personality: string;
  appearance: string;
  voice: string;
  voiceId: string | null;
  style: PersonaStyle;
  identity: PersonaIdentity;
  signatureDetails: string[];
  imperfections: string[];
  cameraHabits: CameraHabits;
  voiceProfile: VoiceProfile;
  neverChange: string[];
  lane: string;
  formats: string[];
  contentPillars: string[];
  platforms: string[];
  /** The library pictures that pin the look, the cover first. */
  referenceAssetIds: string[];
  folderId: string | null;
  createdAt: string;
  updatedAt: string;
};
