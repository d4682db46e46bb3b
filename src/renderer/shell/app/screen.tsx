import { type ComponentType, lazy, type ReactNode } from 'react';
import type { Shell } from './shell.ts';

/** Draws a view from what the window offers; null while something that it needs isn't there yet. */
export type Screen = (shell: Shell) => ReactNode;

/**
 * A screen, or a part of one, whose code loads when it is first asked for. `pick` says what the
 * component gets of all that is offered; null makes it wait.
 */
export function lazyScreen<Props extends object, Offered = Shell>(
  load: () => Promise<ComponentType<Props>>,
  pick: (offered: Offered) => Props | null,
): (offered: Offered) => ReactNode {
  let loading: Promise<{ default: ComponentType<Props> }> | null = null;
  const start = () => {
    loading ??= load().then(
      (component) => ({ default: component }),
      (error) => {
        // React keeps a failed load for ever; "Try again" must really try.
        loading = null;
        Component = lazy(start);
        throw error;
      },
    );
    return loading;
  };
  let Component = lazy(start);
  return (offered) => {
    const props = pick(offered);
    if (props) return <Component {...props} />;
    // Loads meanwhile; a failure shows when the component is drawn.
    start().catch(() => undefined);
    return null;
  };
}
