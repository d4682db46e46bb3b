/** How each kind of node is drawn on the canvas, and its settings in the inspector. */

import type { StudioNodeKind } from '#common/studio-graph.ts';
import type { NodeView } from './node-view.ts';
import { ImageNode, ImageSettings } from './output-nodes/image-node.tsx';
import { OutputNode, OutputSettings } from './output-nodes/output-node.tsx';
import { SequenceNode, SequenceSettings } from './output-nodes/sequence-node.tsx';
import {
  MusicNode,
  MusicSettings,
  VoiceoverNode,
  VoiceoverSettings,
} from './output-nodes/sound-nodes.tsx';
import { VideoNode, VideoSettings } from './output-nodes/video-node.tsx';
import { AppNode } from './source-nodes/app-node.tsx';
import { CaptionsNode, CaptionsSettings } from './source-nodes/captions-node.tsx';
import { PersonaNode } from './source-nodes/persona-node.tsx';
import { TextNode, TextSettings } from './source-nodes/text-node.tsx';
import { UploadNode } from './source-nodes/upload-node.tsx';

export const NODE_VIEWS: { readonly [Kind in StudioNodeKind]: NodeView<Kind> } = {
  persona: { Card: PersonaNode },
  text: { Card: TextNode, Settings: TextSettings },
  captions: { Card: CaptionsNode, Settings: CaptionsSettings },
  upload: { Card: UploadNode },
  app: { Card: AppNode },
  image: { Card: ImageNode, Settings: ImageSettings },
  video: { Card: VideoNode, Settings: VideoSettings },
  voiceover: { Card: VoiceoverNode, Settings: VoiceoverSettings },
  music: { Card: MusicNode, Settings: MusicSettings },
  sequence: { Card: SequenceNode, Settings: SequenceSettings },
  output: { Card: OutputNode, Settings: OutputSettings },
};
