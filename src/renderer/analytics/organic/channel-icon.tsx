import { Share2 } from 'lucide-react';
import { Instagram, Meta, Reddit, TikTok, XMark } from '#renderer/ui/brand-marks.tsx';

const MARKS = {
  tiktok: TikTok,
  instagram: Instagram,
  facebook: Meta,
  x: XMark,
  twitter: XMark,
  reddit: Reddit,
};

export function ChannelIcon({ platform }: { platform: string }) {
  const Mark = Object.hasOwn(MARKS, platform) ? MARKS[platform as keyof typeof MARKS] : Share2;
  return <Mark aria-hidden className="size-3.5 shrink-0" />;
}
