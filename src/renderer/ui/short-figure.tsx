import { formatCompact, formatNumber } from './formatters.ts';

type ShortFigureProps = { value: number; format?: (value: number) => string };

/** Short to read, exact under the pointer. */
export const ShortFigure = ({ value, format = formatCompact }: ShortFigureProps) => (
  <span title={formatNumber(value)}>{format(value)}</span>
);
