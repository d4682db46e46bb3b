import { useId } from 'react';
import { SOCIAL_PLATFORM_IDS, socialPlatformName } from '#common/social-platforms.ts';
import type { PersonaFields } from '#common/ugc.ts';
import { Checkbox } from '#renderer/ui/controls.tsx';
import { TextAreaField } from '#renderer/ui/field.tsx';
import { LinesField } from '../lines-field.tsx';

type StoryFieldsProps = { value: PersonaFields; onChange: (patch: PersonaFields) => void };

/** What briefings go by when they propose the creator's next clip. */
export function StoryFields({ value, onChange }: StoryFieldsProps) {
  const ids = useId();
  const { story, contentPillars, platforms = [] } = value;
  return (
    <div className="grid gap-3 pt-3">
      <TextAreaField
        label="Story so far"
        hint="What has happened in the clips; the next one goes on from here"
        rows={4}
        value={story}
        onChange={(text) => onChange({ story: text })}
      />
      <LinesField
        label="Content pillars"
        placeholder="Mornings by the sea"
        value={contentPillars}
        onChange={(lines) => onChange({ contentPillars: lines })}
      />
      <fieldset className="flex flex-wrap gap-x-5 gap-y-2">
        <legend className="mb-1.5 text-label">Platforms</legend>
        {SOCIAL_PLATFORM_IDS.map((platform) => (
          <div key={platform} className="flex items-center gap-2">
            <Checkbox
              id={ids + platform}
              checked={platforms.includes(platform)}
              onCheckedChange={(checked) => {
                const others = platforms.filter((one) => one !== platform);
                onChange({ platforms: checked ? [...others, platform] : others });
              }}
            />
            <label htmlFor={ids + platform}>{socialPlatformName(platform)}</label>
          </div>
        ))}
      </fieldset>
    </div>
  );
}
