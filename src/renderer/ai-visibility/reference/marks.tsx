/** By which marks, colours and tones the assistants are told apart. */

import { type ComponentProps, type ReactNode, useId } from 'react';
import { type AiVisibilityModel, assistantLabel } from '#common/ai-visibility.ts';
import { cx } from '#renderer/ui/cx.ts';
import type { BadgeVariant } from '#renderer/ui/states.tsx';

type MarkProps = ComponentProps<'svg'>;

const TURNS = [0, 60, 120, 180, 240, 300];

function OpenAi(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" {...props}>
      {TURNS.map((turn) => (
        <path
          key={turn}
          d="M8.6 14V6.9a4.3 4.3 0 0 1 7.7-2.6"
          strokeWidth="1.6"
          strokeLinejoin="round"
          transform={`rotate(${turn} 12 12)`}
        />
      ))}
    </svg>
  );
}

/** Angles and lengths of the rays. */
const RAYS = [
  [0, 10.5],
  [33, 9.6],
  [62, 10.8],
  [92, 9.4],
  [121, 10.9],
  [149, 9.7],
  [180, 10.6],
  [212, 9.5],
  [241, 10.8],
  [272, 9.6],
  [301, 10.7],
  [330, 9.5],
] as const;

function Claude(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" stroke="currentColor" {...props}>
      {RAYS.map(([turn, length]) => (
        <path
          key={turn}
          d={`M12 10.4V${12 - length}`}
          strokeWidth="2"
          strokeLinecap="round"
          transform={`rotate(${turn} 12 12)`}
        />
      ))}
    </svg>
  );
}

export function Gemini(props: MarkProps) {
  const id = useId();
  return (
    <svg viewBox="0 0 296 298" aria-hidden="true" {...props}>
      <mask id={id}>
        <path
          fill="#fff"
          d="M148 1c8 92 55 140 147 148-92 8-139 56-147 148C140 205 93 157 1 149 93 141 140 93 148 1Z"
        />
      </mask>
      <g mask={`url(#${id})`}>
        <path fill="#3186ff" d="M0 0h296v298H0z" />
        <path fill="#fc413d" d="M60 0h176L148 130Z" />
        <path fill="#ffe432" d="M0 70v158l130-79Z" />
        <path fill="#00b95c" d="M60 298h150l-62-128Z" />
      </g>
    </svg>
  );
}

function Perplexity(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" {...props}>
      <path
        strokeWidth="1.6"
        strokeLinejoin="round"
        d="M12 1.5v21M12 8 5.4 2v6M12 8l6.6-6v6M5.4 16.2H2.8V8h18.4v8.2h-2.6M12 8l-6.600 6.400V22L12 16l6.600 6v-7.600z"
      />
    </svg>
  );
}

type Look = {
  Mark: (props: MarkProps) => ReactNode;
  className?: string;
  colour?: string;
  badge: BadgeVariant;
};

const LOOKS: Readonly<Record<AiVisibilityModel, Look>> = {
  chatgpt: { Mark: OpenAi, className: 'text-foreground', badge: 'success' },
  claude: { Mark: Claude, colour: '#D97757', badge: 'warning' },
  // Its points are thin: at the size of the others it would look smaller. It takes no more room than they do.
  gemini: { Mark: Gemini, className: 'scale-125', badge: 'info' },
  perplexity: { Mark: Perplexity, colour: '#20808d', badge: 'highlight' },
};

export const MODEL_BADGE_VARIANT = (model: AiVisibilityModel): BadgeVariant => LOOKS[model].badge;

type ModelMarkProps = {
  model: AiVisibilityModel;
  /** Where no name stands beside it. */
  isNamed?: boolean;
  className?: string;
};

export function ModelMark({ model, isNamed = false, className = 'size-3.5' }: ModelMarkProps) {
  const { Mark, className: own, colour } = LOOKS[model];
  const mark = <Mark className={cx('shrink-0', className, own)} style={{ color: colour }} />;
  if (!isNamed) return mark;
  return (
    <span role="img" aria-label={assistantLabel(model)} title={assistantLabel(model)}>
      {mark}
    </span>
  );
}
