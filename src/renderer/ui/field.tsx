import { type ComponentProps, type ReactNode, useId } from 'react';
import { Button, Input, Label, Textarea } from './controls.tsx';

type FieldProps = {
  label: ReactNode;
  hint?: ReactNode;
  /** At the right of the label. */
  action?: ReactNode;
  /** Puts what it is given on the control. */
  children: (described: { id: string; 'aria-describedby'?: string }) => ReactNode;
};

/** A control under its label, with what helps to fill it in below. */
export function Field({ label, hint, action, children }: FieldProps) {
  const id = useId();
  const hintId = `${id}-hint`;
  return (
    <div className="grid gap-1.5 only:col-span-full">
      <div className="flex h-6 items-center justify-between">
        <Label htmlFor={id}>{label}</Label>
        {action}
      </div>
      {children({ id, 'aria-describedby': hint ? hintId : undefined })}
      {hint && (
        <p id={hintId} className="text-label text-muted">
          {hint}
        </p>
      )}
    </div>
  );
}

type TextProps<Control extends typeof Input | typeof Textarea> = Omit<FieldProps, 'children'> &
  Omit<ComponentProps<Control>, 'value' | 'onChange'> & {
    value: string | undefined;
    onChange: (text: string) => void;
  };

/** For a line of text. */
export const TextField = ({
  label,
  hint,
  action,
  value = '',
  onChange,
  ...input
}: TextProps<typeof Input>) => (
  <Field {...{ label, hint, action }}>
    {(described) => (
      <Input
        {...described}
        {...input}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    )}
  </Field>
);

/** For several. */
export const TextAreaField = ({
  label,
  hint,
  action,
  value = '',
  onChange,
  ...area
}: TextProps<typeof Textarea>) => (
  <Field {...{ label, hint, action }}>
    {(described) => (
      <Textarea
        {...described}
        {...area}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    )}
  </Field>
);

type ChooseFileProps = {
  /** As the attribute of the same name: '.json,application/json'. */
  accept: string;
  onChoose: (file: File) => void;
};

/** Beside the label of a text that can also come from a file. */
export const ChooseFile = ({ accept, onChoose }: ChooseFileProps) => (
  <Button asChild variant="ghost" size="xs">
    <label>
      Choose a file
      <input
        type="file"
        accept={accept}
        className="sr-only"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) onChoose(file);
          target.value = '';
        }}
      />
    </label>
  </Button>
);
