/** Lets the user pick one of their own apps: an entry for each product, those used lately first. */

import { dedupeUserAppsByProduct } from '#common/products.ts';
import { appChoice, PickedApp } from '#renderer/data/app-labels.tsx';
import { productGroupLabel, type UserApp } from '#renderer/data/user-apps.ts';
import { Picker, PickerField } from '#renderer/ui/overlays/picker.tsx';

type UserAppSelectProps = {
  /** All builds. */
  apps: readonly UserApp[];
  /** A row id, or `noneValue`. */
  value: string;
  onValueChange: (value: string) => void;
  placeholder?: string;
  includeNone?: boolean;
  noneValue?: string;
  noneLabel?: string;
  size?: 'sm' | 'default';
  'aria-label'?: string;
  /** Row ids, in the order in which they are offered. */
  recentUserAppIds?: readonly string[];
};

export function UserAppSelect({
  apps,
  value,
  onValueChange,
  placeholder = 'Select an app…',
  includeNone = false,
  noneValue = '__none__',
  noneLabel = 'No app',
  size = 'default',
  'aria-label': name = 'App',
  recentUserAppIds = [],
}: UserAppSelectProps) {
  const { recent, groups, singles } = appChoices(apps, recentUserAppIds);
  const hasHeadings = recent.length + groups.length > 0;
  const chosen = apps.find(({ id }) => id === value);
  return (
    <Picker
      name={name}
      first={includeNone ? { value: noneValue, label: noneLabel } : null}
      choices={[
        ...recent.map((app) => choiceOf(app, 'Recent')),
        ...groups.map((app) => choiceOf(app, productGroupLabel(app, apps))),
        ...singles.map((app) => choiceOf(app, hasHeadings ? 'Your apps' : null)),
      ]}
      value={value}
      onChoose={onValueChange}
    >
      <PickerField size={size} aria-label={name} placeholder={placeholder} className="w-full">
        {value === noneValue ? noneLabel : chosen && <PickedApp app={chosen} />}
      </PickerField>
    </Picker>
  );
}

const choiceOf = (app: UserApp, group: string | null) => ({
  ...appChoice(app),
  value: app.id,
  group,
});

type Build = { id: string; product_group_id: string | null; platform: string | null };

/** A product with several builds stands under a heading of its own. */
export function appChoices<App extends Build & Pick<UserApp, 'app_icon_url'>>(
  apps: readonly App[],
  recentIds: readonly string[],
): Record<'recent' | 'groups' | 'singles', App[]> {
  const recent = [...new Set(recentIds)].flatMap((id) => apps.find((app) => app.id === id) ?? []);
  const others = dedupeUserAppsByProduct<App>(apps).filter(({ id }) => !recentIds.includes(id));
  const hasSeveral = ({ product_group_id: group }: App) =>
    group !== null && apps.filter((app) => app.product_group_id === group).length > 1;
  return {
    recent,
    groups: others.filter(hasSeveral),
    singles: others.filter((app) => !hasSeveral(app)),
  };
}
