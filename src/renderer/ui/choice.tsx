import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from './controls.tsx';

export type Option<Value extends string> = { value: Value; label: string };

type ChoiceProps<Value extends string> = {
  options: readonly Option<Value>[];
  value: Value;
  onChange: (value: Value) => void;
  /** While none is chosen. */
  placeholder?: string;
  id?: string;
  'aria-label'?: string;
  'aria-describedby'?: string;
  /** `sm` in headers and bars. */
  size?: 'default' | 'sm';
  align?: 'start' | 'end';
  className?: string;
};

/** One of a few named values; one that is no longer offered goes by itself. */
export function Choice<Value extends string>({
  options,
  value,
  onChange,
  placeholder,
  align,
  ...trigger
}: ChoiceProps<Value>) {
  return (
    <Select value={value} onValueChange={(chosen) => chosen && onChange(chosen as Value)}>
      <SelectTrigger {...trigger}>
        <SelectValue placeholder={placeholder}>
          {options.find((option) => option.value === value)?.label ?? value}
        </SelectValue>
      </SelectTrigger>
      <SelectContent align={align}>
        {options.map((option) => (
          <SelectItem key={option.value} value={option.value}>
            {option.label}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}
