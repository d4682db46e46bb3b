import type { MediaModelChoice } from '#common/media-models/media-model.ts';
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';

type FamilyModel = Extract<MediaModelChoice, { family: string }>;

type ModelSelectProps<Model> = {
  models: readonly Model[];
  value: string;
  onChange: (model: Model) => void;
  price: (model: Model) => string | null;
  size?: 'default' | 'sm';
  className?: string;
  id?: string;
  'aria-describedby'?: string;
};

/** One of the generation models, by who makes them. */
export function ModelSelect<Model extends FamilyModel>({
  models,
  value,
  onChange,
  price,
  size = 'sm',
  ...trigger
}: ModelSelectProps<Model>) {
  const families = Map.groupBy(models, ({ family }) => family);
  const choose = (id: string) => {
    const model = models.find((one) => one.id === id);
    if (model) onChange(model);
  };
  return (
    <Select value={value} onValueChange={choose}>
      <SelectTrigger size={size} {...trigger}>
        <SelectValue>{models.find(({ id }) => id === value)?.label ?? value}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {[...families].map(([family, members]) => (
          <SelectGroup key={family}>
            <SelectLabel>{family}</SelectLabel>
            {members.map((model) => (
              <SelectItem key={model.id} value={model.id} className="*:first:flex-1">
                <span className="truncate">{model.label}</span>
                <span className="ml-auto pl-4 text-muted tabular-nums">{price(model)}</span>
              </SelectItem>
            ))}
          </SelectGroup>
        ))}
      </SelectContent>
    </Select>
  );
}
