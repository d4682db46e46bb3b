import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Badge } from '#renderer/ui/states.tsx';

type OptionCardProps = {
  badge: string;
  icon: Icon;
  iconColor: string;
  iconBg: string;
  title: string;
  description: string;
  buttonLabel: string;
  isActive?: boolean;
  disabled?: boolean;
  onClick: () => void;
};

/** A press anywhere on the card counts; the keyboard uses its button. */
export function OptionCard({
  badge,
  icon: IconMark,
  iconColor,
  iconBg,
  title,
  description,
  buttonLabel,
  isActive = false,
  disabled = false,
  onClick,
}: OptionCardProps) {
  return (
    <Panel
      onClick={onClick}
      className={cx(
        'flex cursor-pointer flex-col gap-2 transition-colors',
        isActive ? 'border-strong bg-muted' : 'hover:bg-muted/50',
        disabled && 'pointer-events-none opacity-50',
      )}
    >
      <div className="flex items-center justify-between">
        <span className={cx('grid size-8 place-items-center rounded-control', iconBg, iconColor)}>
          <IconMark aria-hidden className="size-4" />
        </span>
        <Badge variant="muted">{badge}</Badge>
      </div>
      <h3 className="mt-1 text-section">{title}</h3>
      <p className="flex-1 text-muted">{description}</p>
      <Button
        size="sm"
        variant={isActive ? 'default' : 'outline'}
        disabled={disabled}
        className="mt-2 w-full"
      >
        {buttonLabel}
      </Button>
    </Panel>
  );
}
