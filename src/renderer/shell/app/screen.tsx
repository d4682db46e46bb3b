import { type ComponentType, lazy, type ReactNode } from 'react';
import type { Shell } from './shell.ts';

/** Draws a view from what the window offers; null while something that it needs isn't there yet. */
export type Screen = (shell: Shell) => ReactNode;

/**
 * A screen whose code loads when it is first shown. `pick` says what the component gets of the window;
 * null makes it wait.
 */
export function lazyScreen<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  pick: (shell: Shell) => Props | null,
): Screen {
  const open = () =>
    lazy(async () => {
      try {
        return { default: await load() };
      } catch (error) {
        // A failed load is kept for ever; "Try again" must really try.
        Component = open();
        throw error;
      }
    });
  let Component = open();
  return (shell) => {
    const props = pick(shell);
    return props && <Component {...props} />;
  };
}
