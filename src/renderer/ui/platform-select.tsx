import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { AppStore, GooglePlay } from './brand-marks.tsx';
import { cx } from './cx.ts';

const MARK = { apple: AppStore, google: GooglePlay };

type PlatformSelectProps = {
  value: StorePlatform;
  options: readonly StorePlatform[];
  /** Hears of a press on the chosen store too. */
  onChange: (platform: StorePlatform) => void;
  /** `sm` in headers and bars. */
  size?: 'sm' | 'md';
  getLabel?: (platform: StorePlatform) => string;
  className?: string;
};

/** Nothing where there is nothing to choose. */
export function PlatformSelect({
  value,
  options,
  onChange,
  size = 'md',
  getLabel = platformLabel,
  className,
}: PlatformSelectProps) {
  if (options.length < 2) return null;
  return (
    <fieldset
      aria-label="Store"
      className={cx('ui-segmented min-w-0', size === 'md' && 'h-8', className)}
    >
      {options.map((platform) => {
        const Mark = MARK[platform];
        const isChosen = platform === value;
        return (
          <button
            key={platform}
            type="button"
            aria-pressed={isChosen}
            onClick={() => onChange(platform)}
            className="ui-segment"
          >
            <Mark />
            {getLabel(platform)}
          </button>
        );
      })}
    </fieldset>
  );
}
