import { type RangeOption, StoreRangePills } from '#renderer/ui/card-primitives.tsx';

/** In days, up to today. */
const DATE_RANGES: readonly RangeOption<number>[] = [
  { value: 7, label: '7D' },
  { value: 28, label: '28D' },
  { value: 90, label: '90D' },
  { value: 365, label: '1Y' },
];

/** The range with which every screen opens. */
export const FIRST_RANGE = 28;

export const periodLabel = (rangeDays: number) => `Last ${rangeDays} days`;

type RangePillsProps = {
  value: number;
  onChange: (days: number) => void;
  /** In days, for what can't look further back. */
  longest?: number;
};

export const RangePills = ({ longest = Number.POSITIVE_INFINITY, ...pills }: RangePillsProps) => (
  <StoreRangePills options={DATE_RANGES.filter(({ value }) => value <= longest)} {...pills} />
);
