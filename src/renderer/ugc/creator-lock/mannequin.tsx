const shade = (percent: number) =>
  `color-mix(in srgb, var(--color-faint) ${percent}%, var(--color-muted))`;

/** A head and shoulders of nobody, on a square. The points of the face map stand on it. */
export const Mannequin = ({ className }: { className?: string }) => (
  <svg viewBox="0 0 100 100" aria-hidden className={className}>
    <path
      fill={shade(45)}
      d="M41 50v17c0 5-5 7.5-12 9.5C17 80 11 85 9 100h82c-2-15-8-20-20-23.5-7-2-12-4.5-12-9.5V50z"
    />
    <path fill={shade(25)} d="M41 57c5 8 13 8 18 0v6c-5 6-13 6-18 0z" />
    <ellipse fill={shade(50)} cx="32.5" cy="38" rx="2.8" ry="5" />
    <ellipse fill={shade(50)} cx="67.5" cy="38" rx="2.8" ry="5" />
    <path
      fill={shade(65)}
      d="M50 11c-11.5 0-17.5 8-17.5 20 0 9 1.5 15 5 20.5C41 57 45.5 61 50 61s9-4 12.5-9.5c3.5-5.5 5-11.5 5-20.5 0-12-6-20-17.5-20z"
    />
    <g fill="none" stroke={shade(25)} strokeLinecap="round">
      <path strokeWidth="1.4" d="M38.5 31.5c2-1.5 5-1.5 7-.3M54.5 31.2c2-1.2 5-1.2 7 .3" />
      <path d="M39.5 36.5c1.5 1.3 3.5 1.3 5 0M55.5 36.5c1.5 1.3 3.5 1.3 5 0" />
      <path d="M50 36.5v7.5M47.8 45.2c1.3 1 3.1 1 4.4 0" />
      <path strokeWidth="1.2" d="M45.5 51.5c3 1.6 6 1.6 9 0" />
    </g>
  </svg>
);
