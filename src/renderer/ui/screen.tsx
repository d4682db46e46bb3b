import { type ComponentType, lazy, type ReactNode } from 'react';

export type LazyScreen<Offered> = ((offered: Offered) => ReactNode) & {
  /** Loads the code ahead of the first use, which then needn't wait. */
  preload: () => Promise<void>;
};

/** React draws a failed load again at once, so only whoever has shown the error lets it start anew. */
export class ScreenLoadError extends Error {
  readonly forget: () => void;

  constructor(cause: unknown, forget: () => void) {
    super('The code of this page did not load.', { cause });
    this.forget = forget;
  }
}

/**
 * A screen, or a part of one, whose code loads when it is first asked for. `pick` says what the
 * component gets of all that is offered; null makes it wait.
 */
export function lazyScreen<Props extends object, Offered>(
  load: () => Promise<ComponentType<Props>>,
  pick: (offered: Offered) => Props | null,
): LazyScreen<Offered> {
  let isDrawn = false;
  let loading: Promise<{ default: ComponentType<Props> }> | null = null;
  const start = () => {
    loading ??= load().then(
      (component) => ({ default: component }),
      (cause) => {
        throw new ScreenLoadError(cause, forget);
      },
    );
    return loading;
  };
  const forget = () => {
    loading = null;
    Component = lazy(start);
  };
  let Component: ComponentType<Props> = lazy(start);
  const preload = async () => {
    // A drawn screen loads its own code; a failure here would wait for its next drawing.
    if (isDrawn) return;
    const loaded = await start().catch(() => null);
    // Nobody has asked for it yet: the first drawing tries again.
    if (!loaded && !isDrawn) forget();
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
