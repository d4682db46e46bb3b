/** A face made from a text, so that everybody is recognised again without a real picture. */

import { cx } from '#renderer/ui/cx.ts';

const TINTS = [1, 2, 3, 4, 5, 6].map((series) => `var(--color-series-${series})`);

function hashOf(seed: string): number {
  let hash = 0x811c9dc5;
  for (const letter of seed) hash = Math.imul(hash ^ (letter.codePointAt(0) ?? 0), 0x01000193);
  // Short texts that resemble each other differ in their last bits alone.
  return (hash ^ (hash >>> 15)) >>> 0;
}

export function faceOf(seed: string) {
  const hash = hashOf(seed || '?');
  return {
    tint: TINTS[hash % TINTS.length],
    eyes: (hash >>> 3) % 3,
    mouth: (hash >>> 6) % 4,
    tilt: ((hash >>> 9) % 3) - 1,
  };
}

const PEN = {
  fill: 'none',
  stroke: 'currentColor',
  strokeWidth: 2,
  strokeLinecap: 'round',
} as const;

type UserAvatarProps = { seed: string; size?: number; className?: string };

export function UserAvatar({ seed, size = 28, className }: UserAvatarProps) {
  const { tint, eyes, mouth, tilt } = faceOf(seed);
  const eyeX = 12 + tilt;
  return (
    <svg
      aria-hidden
      viewBox="0 0 36 36"
      width={size}
      height={size}
      className={cx('shrink-0 rounded-full', className)}
      style={{ background: `color-mix(in oklab, ${tint} 30%, var(--color-window))` }}
    >
      <circle cx={18} cy={18} r={17.5} fill="none" stroke={tint} opacity={0.35} />
      {eyes === 2 ? (
        <path d={`M${eyeX - 1.5},15h3M${eyeX + 10.5},15h3`} {...PEN} />
      ) : (
        [eyeX, eyeX + 12].map((x) => (
          <circle key={x} cx={x} cy={15} r={eyes === 0 ? 1.6 : 2.2} fill="currentColor" />
        ))
      )}
      <g transform={`translate(${tilt})`}>
        <Mouth kind={mouth} />
      </g>
    </svg>
  );
}

function Mouth({ kind }: { kind: number }) {
  if (kind === 3) return <ellipse cx={18} cy={23.5} rx={2.4} ry={2} fill="currentColor" />;
  const path = ['M13,22Q18,26.5 23,22', 'M12,21.5Q18,28 24,21.5Z', 'M14,23.5H22'][kind];
  return (
    <path d={path} {...PEN} strokeLinejoin="round" fill={kind === 1 ? 'currentColor' : 'none'} />
  );
}
