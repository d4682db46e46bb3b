import { useReactFlow, type Viewport } from '@xyflow/react';
import { useEffect, useLayoutEffect, useRef } from 'react';

/** Whatever hides the page, such as the settings, makes the canvas begin anew. */
export function useKeptView(): void {
  const { getViewport, setViewport } = useReactFlow();
  const kept = useRef<Viewport>(null);
  useLayoutEffect(
    () => () => {
      kept.current = getViewport();
    },
    [getViewport],
  );
  useEffect(() => {
    if (kept.current) void setViewport(kept.current);
  }, [setViewport]);
}
