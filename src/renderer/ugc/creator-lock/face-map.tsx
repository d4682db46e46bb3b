/** The features that never change, as numbered points on a face. */

import type { IDENTITY_FIELDS, PersonaIdentity } from '#common/persona.ts';
import { cx } from '#renderer/ui/cx.ts';
import { Mannequin } from './mannequin.tsx';

export type IdentityKey = (typeof IDENTITY_FIELDS)[number];

type FacePoint = {
  key: IdentityKey;
  label: string;
  placeholder: string;
  /** In percent of the picture. */
  x: number;
  y: number;
};

/** Their order numbers them, here and beside the fields. */
export const FACE_POINTS: readonly FacePoint[] = [
  {
    key: 'hair',
    label: 'Hair',
    placeholder: 'shoulder-length, dark brown, loose waves',
    x: 50,
    y: 9,
  },
  {
    key: 'ageAppearance',
    ...{ label: 'Age', placeholder: 'a woman in her late 20s', x: 69, y: 20 },
  },
  { key: 'brows', label: 'Brows', placeholder: 'thick, slightly uneven', x: 35, y: 26 },
  { key: 'eyes', label: 'Eyes', placeholder: 'hazel, slightly hooded', x: 62, y: 37 },
  { key: 'skin', label: 'Skin', placeholder: 'light olive, freckles over the nose', x: 36, y: 47 },
  { key: 'face', label: 'Face', placeholder: 'oval, soft jaw, small dimple left', x: 54, y: 60 },
  {
    key: 'bodyBuild',
    label: 'Build',
    placeholder: 'slim, narrow shoulders, about 170 cm',
    x: 76,
    y: 84,
  },
];

/** The outline around the face. */
const LOOP: readonly IdentityKey[] = ['hair', 'ageAppearance', 'eyes', 'face', 'skin', 'brows'];

const OUTLINE = LOOP.flatMap((key) => FACE_POINTS.find((point) => point.key === key) ?? [])
  .map(({ x, y }) => `${x},${y}`)
  .join(' ');

type MarkProps = { identity: PersonaIdentity; active: IdentityKey | null };

/** Filled in, being filled in, or still open. */
export const markLook = (key: IdentityKey, { identity, active }: MarkProps): string =>
  cx(
    'grid size-5 shrink-0 place-items-center rounded-full border text-caption tabular-nums',
    key === active
      ? 'border-warning bg-warning text-window'
      : identity[key]?.trim()
        ? 'border-foreground bg-foreground text-window'
        : 'border-strong bg-card/70 text-muted',
  );

type FaceMapProps = MarkProps & { onPick: (key: IdentityKey) => void; className?: string };

export const FaceMap = ({ onPick, className, ...marks }: FaceMapProps) => (
  <div className={cx('relative mx-auto aspect-square w-full max-w-72 text-muted', className)}>
    <Mannequin className="size-full" />
    <svg viewBox="0 0 100 100" aria-hidden className="absolute inset-0 size-full text-faint">
      <polygon
        points={OUTLINE}
        fill="none"
        stroke="currentColor"
        vectorEffect="non-scaling-stroke"
      />
    </svg>
    {FACE_POINTS.map(({ key, label, x, y }, index) => (
      <button
        key={key}
        type="button"
        title={label}
        // The field that it leads to is the one to reach by keyboard, and takes the focus at once.
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => onPick(key)}
        style={{ left: `${x}%`, top: `${y}%` }}
        className={cx(
          markLook(key, marks),
          'absolute -translate-1/2 transition-transform',
          key === marks.active && 'scale-125 ring-4 ring-warning/25',
        )}
      >
        {index + 1}
      </button>
    ))}
  </div>
);
