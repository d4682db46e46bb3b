import type { ComponentType } from 'react';
import type { StudioNodeKind } from '#common/studio-graph.ts';
import type { NodeData } from './node-data.ts';
import type { NodeCardProps } from './node-shell/shell.tsx';

/** What the inspector gives the settings of the one node that is selected. */
export type NodeSettingsProps<Kind extends StudioNodeKind = StudioNodeKind> = {
  id: string;
  data: NodeData<Kind>;
  update: (changes: Partial<NodeData<Kind>>) => void;
};

export type NodeView<Kind extends StudioNodeKind = StudioNodeKind> = {
  Card: ComponentType<NodeCardProps<Kind>>;
  Settings?: ComponentType<NodeSettingsProps<Kind>>;
};
