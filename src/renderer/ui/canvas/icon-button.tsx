import { Button, type ButtonSize } from '#renderer/ui/controls.tsx';
import type { Icon } from '#renderer/ui/icon.ts';

type IconButtonProps = {
  icon: Icon;
  label: string;
  onClick: () => void;
  disabled?: boolean;
  /** Of a tool that stays in hand. */
  pressed?: boolean;
  variant?: 'ghost' | 'secondary';
  size?: ButtonSize;
};

/** On a block, a press on it is no press on the block. */
export function IconButton({
  icon: Mark,
  label,
  onClick,
  disabled = false,
  pressed,
  variant = pressed ? 'secondary' : 'ghost',
  size = 'icon-xs',
}: IconButtonProps) {
  return (
    <Button
      variant={variant}
      size={size}
      aria-label={label}
      title={label}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={(event) => {
        event.stopPropagation();
        onClick();
      }}
    >
      <Mark aria-hidden />
    </Button>
  );
}
