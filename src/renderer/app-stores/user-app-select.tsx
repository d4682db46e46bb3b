/** Lets the user pick one of their own apps: an entry for each product, those used lately first. */

import { dedupeUserAppsByProduct } from '#common/products.ts';
import { AppOptionLabel, PickedApp } from '#renderer/data/app-labels.tsx';
import { productGroupLabel, type UserApp } from '#renderer/data/user-apps.ts';
import {
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';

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
  const chosen = apps.find(({ id }) => id === value);
  return (
    <Select value={value} onValueChange={(next) => onValueChange(next ?? '')}>
      <SelectTrigger size={size} aria-label={name} className="w-full">
        <SelectValue placeholder={placeholder}>
          {value === noneValue ? noneLabel : chosen && <PickedApp app={chosen} />}
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        {includeNone && <SelectItem value={noneValue}>{noneLabel}</SelectItem>}
        {recent.length > 0 && (
          <SelectGroup>
            <SelectLabel>Recent</SelectLabel>
            {recent.map((app) => (
              <SelectItem key={app.id} value={app.id}>
                <AppOptionLabel app={app} />
              </SelectItem>
            ))}
          </SelectGroup>
        )}
        {recent.length > 0 && groups.length + singles.length > 0 && <SelectSeparator />}
        {groups.map((app) => (
          <AppGroup key={app.id} label={productGroupLabel(app, apps)} apps={[app]} />
        ))}
        {singles.length > 0 && (
          <AppGroup label={groups.length + recent.length > 0 ? 'Your apps' : null} apps={singles} />
        )}
      </SelectContent>
    </Select>
  );
}

function AppGroup({ label, apps }: { label: string | null; apps: readonly UserApp[] }) {
  return (
    <SelectGroup>
      {label && <SelectLabel>{label}</SelectLabel>}
      {apps.map((app) => (
        <SelectItem key={app.id} value={app.id}>
          <PickedApp app={app} />
        </SelectItem>
      ))}
    </SelectGroup>
  );
}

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
