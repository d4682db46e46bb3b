import { Smartphone } from 'lucide-react';
import { Apple } from '#renderer/ui/brand-marks.tsx';

const SIZE = 'size-3.5 shrink-0 text-muted';

const Android = () => (
  <svg viewBox="0 0 24 24" fill="currentColor" aria-hidden="true" className={SIZE}>
    <path d="M3 18a9 9 0 0 1 18 0zM8 13.2a1 1 0 1 0 0 2 1 1 0 0 0 0-2m8 0a1 1 0 1 0 0 2 1 1 0 0 0 0-2" />
    <path
      d="m7 10.4-2-3.4M17 10.4l2-3.4"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.4"
      strokeLinecap="round"
    />
  </svg>
);

export function PlatformIcon({ platform }: { platform: 'ios' | 'android' | null }) {
  if (!platform) return null;
  return platform === 'ios' ? <Apple aria-hidden className={SIZE} /> : <Android />;
}

/** Simulators call themselves by their processor. */
const APPLE_MODEL = /^(iphone|ipad|ipod|mac|apple|arm64|x86_64)/i;

export function DeviceIcon({ model }: { model: string | null }) {
  if (!model) return <Smartphone aria-hidden className={SIZE} />;
  return <PlatformIcon platform={APPLE_MODEL.test(model) ? 'ios' : 'android'} />;
}
