import type { ComponentType } from 'react';

/** What the kit takes as an `icon`: a Lucide icon, or any mark that can be sized by class. */
export type Icon = ComponentType<{ className?: string; 'aria-hidden'?: boolean }>;
