import { type ComponentType, lazy, type ReactNode } from 'react';
import type { Shell } from './shell.ts';

/** Draws a view from what the window offers; null while something that it needs isn't there yet. */
export type Screen = LazyScreen<Shell>;

type LazyScreen<Offered> = ((offered: Offered) => ReactNode) & {
  /** Loads the code ahead of the first use, which then needn't wait. */
  preload: () => Promise<void>;
};

/**
 * A screen, or a part of one, whose code loads when it is first asked for. `pick` says what the
 * component gets of all that is offered; null makes it wait.
 */
export function lazyScreen<Props extends object, Offered = Shell>(
  load: () => Promise<ComponentType<Props>>,
  pick: (offered: Offered) => Props | null,
): LazyScreen<Offered> {
  let isDrawn = false;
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
  let Component: ComponentType<Props> = lazy(start);
  const preload = async () => {
    // A failure shows when the component is drawn.
    const loaded = await start().catch(() => null);
    // Changed under a drawn screen, it would take the screen's state along.
    if (loaded && !isDrawn) Component = loaded.default;
  };
  const draw = (offered: Offered) => {
    const props = pick(offered);
    if (!props) {
      void preload();
      return null;
    }
    isDrawn = true;
    return <Component {...props} />;
  };
  return Object.assign(draw, { preload });
}
