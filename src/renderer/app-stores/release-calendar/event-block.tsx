import { cx } from '#renderer/ui/cx.ts';
import { type CalendarFeature, STATUS_STYLES } from './entries.ts';

const stateOf = ({ kind }: CalendarFeature) =>
  kind === 'past' ? 'In the store' : STATUS_STYLES[kind].label;

type EventBlockProps = { feature: CalendarFeature; onClick: () => void; compact?: boolean };

export function EventBlock({ feature, onClick, compact = false }: EventBlockProps) {
  const { name, color } = feature;
  return (
    <button
      type="button"
      title={`${name} · ${stateOf(feature)}`}
      onClick={onClick}
      className={cx(
        'w-full truncate rounded-[4px] border-l-3 px-1.5 py-0.5 text-left hover:brightness-125',
        compact ? 'text-caption' : 'text-label',
      )}
      style={{
        borderColor: color,
        background: `color-mix(in srgb, ${color} 13%, transparent)`,
      }}
    >
      {compact ? name.split(' · ', 1) : name}
    </button>
  );
}
