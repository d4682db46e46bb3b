import { useEffect, useRef } from 'react';
import { openWidget, type TerminalWidget } from './widget.ts';

type TerminalInstanceProps = {
  id: string;
  /** Whether it is the tab that shows. */
  active: boolean;
  /** Whether the panel is. */
  open: boolean;
};

export function TerminalInstance({ id, active, open }: TerminalInstanceProps) {
  const container = useRef<HTMLDivElement>(null);
  const widget = useRef<TerminalWidget>(null);
  useEffect(() => {
    if (!container.current) return;
    const opened = openWidget(id, container.current);
    widget.current = opened;
    return opened.close;
  }, [id]);
  useEffect(() => {
    if (!active || !open) return;
    const frame = requestAnimationFrame(() => {
      widget.current?.resize();
      widget.current?.focus();
    });
    return () => cancelAnimationFrame(frame);
  }, [active, open]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the emulator inside takes the keys
    <div
      onMouseDown={() => widget.current?.focus()}
      className={active ? 'absolute inset-0 p-2 pl-3' : 'invisible absolute inset-0 p-2 pl-3'}
    >
      <div ref={container} className="size-full overflow-hidden" />
    </div>
  );
}
