import {
  AppWindow,
  Captions,
  Clapperboard,
  Image,
  MapPin,
  MessageSquareQuote,
  Mic,
  Music,
  PenLine,
  Send,
  Smartphone,
  Smile,
  Upload,
  UserRound,
  Video,
} from 'lucide-react';
import { fieldsOf } from '#common/loose-values.ts';
import type { StudioNodeKind } from '#common/studio-graph.ts';
import type { Icon } from '#renderer/ui/icon.ts';

const ICONS: Readonly<Record<StudioNodeKind, Icon>> = {
  persona: UserRound,
  text: MessageSquareQuote,
  captions: Captions,
  upload: Upload,
  app: AppWindow,
  image: Image,
  video: Video,
  voiceover: Mic,
  music: Music,
  sequence: Clapperboard,
  output: Send,
};

/** By the role of a text, or the preset of a shot. */
const VARIANT_ICONS: Readonly<Record<string, Icon>> = {
  scene: MapPin,
  prompt: PenLine,
  'phone-in-hand': Smartphone,
  reaction: Smile,
};

export const stepIcon = (kind: StudioNodeKind, variant?: string): Icon =>
  VARIANT_ICONS[variant ?? ''] ?? ICONS[kind];

export function nodeIcon(kind: StudioNodeKind, data: object): Icon {
  const { role, preset } = fieldsOf(data);
  return stepIcon(kind, String(role ?? preset ?? ''));
}
