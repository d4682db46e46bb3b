/** What one writes over a picture, and how it looks. */

import type { Ref } from 'react';
import { Choice } from '#renderer/ui/choice.tsx';
import { Checkbox, SegmentedControl, Textarea } from '#renderer/ui/controls.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { hasHeadingAlone, SLIDE_LAYOUTS, type SlideshowSlide } from './slides.ts';

type SlideFieldsProps = {
  slide: SlideshowSlide;
  index: number;
  onChange: (changes: Partial<SlideshowSlide>) => void;
  headingRef?: Ref<HTMLTextAreaElement>;
};

export function SlideFields({ slide, index, onChange, headingRef }: SlideFieldsProps) {
  return (
    <div className="grid gap-3">
      <Field label="Heading">
        {(described) => (
          <Textarea
            {...described}
            ref={headingRef}
            rows={2}
            placeholder="Your heading"
            className="resize-none"
            value={slide.heading}
            onChange={({ target }) => onChange({ heading: target.value })}
          />
        )}
      </Field>
      <Field
        label="Body"
        hint={hasHeadingAlone(slide, index) && 'This slide shows its heading alone.'}
      >
        {(described) => (
          <Textarea
            {...described}
            rows={4}
            className="resize-none"
            value={slide.body}
            onChange={({ target }) => onChange({ body: target.value })}
          />
        )}
      </Field>
      <Field label="Text position">
        {(described) => (
          <Choice
            {...described}
            options={SLIDE_LAYOUTS}
            value={slide.layout}
            onChange={(layout) => onChange({ layout })}
          />
        )}
      </Field>
      <div className="flex flex-wrap items-center gap-4">
        <SegmentedControl
          aria-label="Text tone"
          value={slide.textTone}
          onValueChange={(textTone) => onChange({ textTone })}
          options={[
            { value: 'white', label: 'White' },
            { value: 'black', label: 'Black' },
          ]}
        />
        <Flag
          label="Heading pill"
          checked={slide.headingPill}
          onChange={(headingPill) => onChange({ headingPill })}
        />
        <Flag
          label="Text shadow"
          checked={slide.shadow}
          onChange={(shadow) => onChange({ shadow })}
        />
      </div>
    </div>
  );
}

type FlagProps = { label: string; checked: boolean; onChange: (checked: boolean) => void };

function Flag({ label, checked, onChange }: FlagProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is one
    <label className="flex items-center gap-2 text-label">
      <Checkbox checked={checked} onCheckedChange={onChange} />
      {label}
    </label>
  );
}
