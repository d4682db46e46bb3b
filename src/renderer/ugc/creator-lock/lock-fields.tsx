/** What must stay the same in everything that is made of a creator. */

import { type ReactNode, useId, useRef, useState } from 'react';
import type { CAMERA_FIELDS, Persona } from '#common/persona.ts';
import { Input } from '#renderer/ui/controls.tsx';
import { TextField } from '#renderer/ui/field.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { LinesField } from '../lines-field.tsx';
import { FACE_POINTS, FaceMap, type IdentityKey, markLook } from './face-map.tsx';

export type CreatorLockDraft = Pick<
  Persona,
  | 'identity'
  | 'signatureDetails'
  | 'imperfections'
  | 'cameraHabits'
  | 'voiceProfile'
  | 'neverChange'
  | 'lane'
  | 'formats'
>;

const CAMERA: readonly {
  key: (typeof CAMERA_FIELDS)[number];
  label: string;
  placeholder: string;
}[] = [
  { key: 'device', label: 'Device', placeholder: 'front camera of a phone' },
  { key: 'lens', label: 'Lens', placeholder: '24-28mm equivalent' },
  { key: 'distance', label: 'Distance', placeholder: "arm's length" },
  { key: 'height', label: 'Height', placeholder: 'slightly above eye level' },
  { key: 'processing', label: 'Processing', placeholder: 'no filter, a little grain' },
];

type CreatorLockFieldsProps = {
  value: Partial<CreatorLockDraft>;
  /** Gets the member that changed, whole. */
  onChange: (patch: Partial<CreatorLockDraft>) => void;
};

export function CreatorLockFields({ value, onChange }: CreatorLockFieldsProps) {
  const { cameraHabits = {}, voiceProfile = {} } = value;
  const list = (key: 'signatureDetails' | 'imperfections' | 'neverChange' | 'formats') => ({
    value: value[key] ?? [],
    onChange: (items: string[]) => onChange({ [key]: items }),
  });
  return (
    <div className="grid gap-8">
      <IdentityFields
        identity={value.identity ?? {}}
        onChange={(identity) => onChange({ identity })}
      />
      <LockSection
        title="Signature details and imperfections"
        hint="The same necklace in every video reads as a person. A small flaw that repeats makes the face feel lived-in."
      >
        <LinesField
          label="Signature details"
          placeholder={'thin gold chain with a small pearl\nsmall gold hoops'}
          {...list('signatureDetails')}
        />
        <LinesField
          label="Imperfections that repeat"
          placeholder="nude nails, slightly chipped on the left thumb"
          {...list('imperfections')}
        />
        <LinesField
          label="Never change"
          hint="One per line. Empty = face, hair, signature details, skin texture."
          placeholder={'face\nhair\nsignature details'}
          {...list('neverChange')}
        />
      </LockSection>
      <LockSection
        title="Camera habits"
        hint="How they film themselves. Empty fields use a real phone: front camera, arm's length, no filter."
      >
        <div className="grid gap-3 sm:grid-cols-2">
          {CAMERA.map(({ key, label, placeholder }) => (
            <TextField
              key={key}
              label={label}
              placeholder={placeholder}
              value={cameraHabits[key]}
              onChange={(text) => onChange({ cameraHabits: { ...cameraHabits, [key]: text } })}
            />
          ))}
        </div>
      </LockSection>
      <LockSection
        title="Voice profile"
        hint="How they talk. The script writer and the voice read the same profile."
      >
        <div className="grid gap-3 sm:grid-cols-2">
          <TextField
            label="Tone"
            placeholder="warm, slightly dry, talks fast when excited"
            value={voiceProfile.tone}
            onChange={(tone) => onChange({ voiceProfile: { ...voiceProfile, tone } })}
          />
          <TextField
            label="Accent"
            placeholder="neutral American"
            value={voiceProfile.accent}
            onChange={(accent) => onChange({ voiceProfile: { ...voiceProfile, accent } })}
          />
        </div>
        <LinesField
          label="Verbal habits"
          placeholder={"starts sentences with 'okay so'\nnever says 'guys'"}
          value={voiceProfile.verbalHabits}
          onChange={(verbalHabits) => onChange({ voiceProfile: { ...voiceProfile, verbalHabits } })}
        />
      </LockSection>
      <LockSection
        title="Lane and formats"
        hint="The niche this creator owns, so the feed doesn't look like one person made everything."
      >
        <TextField
          label="Lane"
          placeholder="focus routines for remote workers"
          value={value.lane}
          onChange={(lane) => onChange({ lane })}
        />
        <LinesField
          label="Formats"
          placeholder={'talking head\nslideshow\nPOV tutorial'}
          {...list('formats')}
        />
      </LockSection>
    </div>
  );
}

type LockSectionProps = { title: string; hint: string; children: ReactNode };

const LockSection = ({ title, hint, children }: LockSectionProps) => (
  <section className="grid gap-3">
    <header>
      <h3 className="font-semibold">{title}</h3>
      <p className="text-label text-muted">{hint}</p>
    </header>
    {children}
  </section>
);

type IdentityFieldsProps = {
  identity: Persona['identity'];
  onChange: (identity: Persona['identity']) => void;
};

function IdentityFields({ identity, onChange }: IdentityFieldsProps) {
  const [active, setActive] = useState<IdentityKey | null>(null);
  const inputs = useRef(new Map<IdentityKey, HTMLInputElement | null>());
  const ids = useId();
  return (
    <LockSection
      title="Identity lock"
      hint="Never changes between generations. Be concrete — every word here is a rule the model follows."
    >
      <Panel tone="muted">
        <FaceMap {...{ identity, active }} onPick={(key) => inputs.current.get(key)?.focus()} />
      </Panel>
      <div className="grid gap-3 sm:grid-cols-2">
        {FACE_POINTS.map(({ key, label, placeholder }, index) => (
          <div key={key} className="grid content-start gap-1.5">
            <label htmlFor={ids + key} className="flex h-6 items-center gap-2 text-label">
              <span aria-hidden className={markLook(key, { identity, active })}>
                {index + 1}
              </span>
              {label}
            </label>
            <Input
              id={ids + key}
              ref={(input) => {
                inputs.current.set(key, input);
              }}
              placeholder={placeholder}
              value={identity[key] ?? ''}
              onFocus={() => setActive(key)}
              onBlur={() => setActive((now) => (now === key ? null : now))}
              onChange={({ target }) => onChange({ ...identity, [key]: target.value })}
            />
          </div>
        ))}
      </div>
    </LockSection>
  );
}
