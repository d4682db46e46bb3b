import { Slider as SliderPrimitive } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cx } from './cx.ts';

/** One thumb for each value; without any, one at either end. */
export function Slider({
  min = 0,
  max = 100,
  value,
  defaultValue,
  className,
  'aria-label': label,
  ...rest
}: ComponentProps<typeof SliderPrimitive.Root>) {
  const values = value ?? defaultValue ?? [min, max];
  return (
    <SliderPrimitive.Root
      className={cx('ui-slider', className)}
      {...{ min, max, value, defaultValue }}
      {...rest}
    >
      <SliderPrimitive.Track>
        <SliderPrimitive.Range />
      </SliderPrimitive.Track>
      {values.map((_, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: thumbs have no other name
        <SliderPrimitive.Thumb key={place} aria-label={label} />
      ))}
    </SliderPrimitive.Root>
  );
}
