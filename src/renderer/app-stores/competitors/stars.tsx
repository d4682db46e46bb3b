import { Star } from 'lucide-react';
import { cx } from '#renderer/ui/cx.ts';

const PLACES = [0, 1, 2, 3, 4];

/** Any part of a star shows as a half: no rating looks better than it is. */
export const starFill = (rating: number, place: number): 'full' | 'half' | 'empty' => {
  if (place < Math.floor(rating)) return 'full';
  return place < rating ? 'half' : 'empty';
};

export function Stars({ rating, size = 'sm' }: { rating: number; size?: 'sm' | 'lg' }) {
  // As the number beside them says it.
  const shown = Number(rating.toFixed(1));
  const look = cx('block', size === 'lg' ? 'size-5' : 'size-3.5');
  return (
    <span aria-hidden className="inline-flex">
      {PLACES.map((place) => {
        const fill = starFill(shown, place);
        if (fill === 'empty') {
          return <Star key={place} className={cx(look, 'fill-current text-muted/25')} />;
        }
        return (
          <span key={place} className="relative text-warning">
            <Star strokeWidth={1} className={cx(look, fill === 'full' && 'fill-current')} />
            {fill === 'half' && (
              <Star
                strokeWidth={1}
                className={cx(look, 'absolute inset-0 fill-current')}
                style={{ clipPath: 'inset(0 50% 0 0)' }}
              />
            )}
          </span>
        );
      })}
    </span>
  );
}
