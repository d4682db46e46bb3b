import { appChoice, PickedApp } from '#renderer/data/app-labels.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Field } from '#renderer/ui/field.tsx';
import { Picker, PickerField } from '#renderer/ui/overlays/picker.tsx';

const NONE = 'none';

type AppChoiceProps = {
  apps: readonly UserApp[];
  /** An `app_id` as text; null for no single app. */
  value: string | null;
  onChange: (appId: string | null) => void;
  /** What "no single app" is called in the list, and once it is chosen. */
  none: readonly [option: string, chosen: string];
  id?: string;
  /** `sm` in headers and bars. */
  size?: 'default' | 'sm';
  className?: string;
};

/** Which app something is about, if it is about one. */
export function AppChoice({
  apps,
  value,
  onChange,
  none: [option, chosen],
  id,
  size = 'default',
  className = size === 'sm' ? 'max-w-60' : 'w-44',
}: AppChoiceProps) {
  const app = apps.find(({ app_id }) => String(app_id) === value);
  return (
    <Picker
      name="App"
      first={{ value: NONE, label: option }}
      choices={apps.map(appChoice)}
      value={value ?? NONE}
      onChoose={(picked) => onChange(picked === NONE ? null : picked)}
    >
      <PickerField id={id} size={size} aria-label={id ? undefined : 'App'} className={className}>
        {app ? <PickedApp app={app} /> : chosen}
      </PickerField>
    </Picker>
  );
}

/** The same as a field of a form. */
export const AppField = ({ label, ...choice }: Omit<AppChoiceProps, 'id'> & { label: string }) => (
  <Field label={label}>{({ id }) => <AppChoice {...choice} id={id} className="w-full" />}</Field>
);
