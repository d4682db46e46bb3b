import { useOnViewportChange, useReactFlow, type Viewport } from '@xyflow/react';
import { useEffect, useEffectEvent, useState } from 'react';

/** Whatever hides the page, such as the settings, makes the canvas begin anew. False until the view has moved. */
export function useKeptView(): boolean {
  const { setViewport } = useReactFlow();
  const [kept, keep] = useState<Viewport>();
  useOnViewportChange({ onEnd: keep });
  const restore = useEffectEvent(() => {
    if (kept) void setViewport(kept);
  });
  useEffect(() => restore(), []);
  return kept !== undefined;
}
