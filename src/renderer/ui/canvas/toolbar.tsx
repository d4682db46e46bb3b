import type { ReactNode } from 'react';

/** Floats over a canvas. */
export const CanvasToolbar = ({
  isVertical = false,
  children,
}: {
  isVertical?: boolean;
  children: ReactNode;
}) => (
  <div
    role="toolbar"
    aria-label="Canvas"
    className={`flex ${isVertical ? 'flex-col' : ''} items-center gap-0.5 rounded-panel border border-border bg-card p-1`}
  >
    {children}
  </div>
);

export const ToolSeparator = () => <span aria-hidden className="mx-0.5 h-4 w-px bg-border" />;
