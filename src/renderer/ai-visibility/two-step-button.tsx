import { type ComponentProps, type ReactNode, useEffect, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';

type TwoStepButtonProps = Omit<ComponentProps<typeof Button>, 'onClick'> & {
  /** What it says while the second press counts. */
  confirmLabel: string;
  isPending: boolean;
  onConfirm: () => void;
  children: ReactNode;
};

const ARMED_MS = 4000;

/** The first press only arms it, for a few seconds. */
export function TwoStepButton({
  confirmLabel,
  isPending,
  onConfirm,
  className,
  children,
  ...rest
}: TwoStepButtonProps) {
  const [isArmed, setIsArmed] = useState(false);
  useEffect(() => {
    if (!isArmed) return undefined;
    const timer = setTimeout(() => setIsArmed(false), ARMED_MS);
    return () => clearTimeout(timer);
  }, [isArmed]);
  return (
    <Button
      variant="ghost"
      size="sm"
      isBusy={isPending}
      className={cx(isArmed && 'text-destructive', className)}
      onClick={() => {
        if (isArmed) onConfirm();
        setIsArmed(!isArmed);
      }}
      {...rest}
    >
      {isArmed ? confirmLabel : children}
    </Button>
  );
}
