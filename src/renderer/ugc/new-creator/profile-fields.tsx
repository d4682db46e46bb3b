import type { PersonaFields } from '#common/ugc.ts';
import { Field, TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { VoiceSelect } from './voice-select.tsx';

type ProfileFieldsProps = {
  value: PersonaFields;
  /** Gets the member that changed, whole. */
  onChange: (patch: PersonaFields) => void;
};

/** Who a creator is, for a new one as for a change of one. */
export function ProfileFields({ value, onChange }: ProfileFieldsProps) {
  const text = (key: 'name' | 'bio' | 'appearance' | 'voice' | 'personality') => ({
    value: value[key],
    onChange: (typed: string) => onChange({ [key]: typed }),
  });
  const usual = (key: 'setting' | 'wardrobe') => ({
    value: value.style?.[key],
    onChange: (typed: string) => onChange({ style: { ...value.style, [key]: typed } }),
  });
  return (
    <div className="grid gap-3">
      <TextField label="Name" hint="e.g. Maya" maxLength={60} {...text('name')} />
      <TextAreaField
        label="Who they are"
        hint="Job, life situation, why they use your app"
        rows={2}
        {...text('bio')}
      />
      <TextAreaField
        label="Appearance"
        hint="Age range, hair, face, build — be concrete"
        rows={2}
        {...text('appearance')}
      />
      <TextField label="Voice" hint="Accent, pace, energy" {...text('voice')} />
      <Field
        label="Speaking voice"
        hint="ElevenLabs voice for every clip and voiceover — keeps them sounding the same"
      >
        {(described) => (
          <VoiceSelect
            {...described}
            className="w-full"
            value={value.voiceId ?? null}
            onChange={(voiceId) => onChange({ voiceId })}
          />
        )}
      </Field>
      <TextField label="Personality" hint="Tone and quirks" {...text('personality')} />
      <div className="grid gap-3 sm:grid-cols-2">
        <TextField label="Usual setting" placeholder="Small apartment" {...usual('setting')} />
        <TextField label="Usual outfit" placeholder="Oversized hoodie" {...usual('wardrobe')} />
      </div>
    </div>
  );
}
