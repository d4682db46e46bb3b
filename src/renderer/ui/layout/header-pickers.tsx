/** What a page header lets the user choose: an app, a Google Play package, a range of days. */

import { ChevronDown } from 'lucide-react';
import { Choice } from '../choice.tsx';
import { Button } from '../controls.tsx';
import { ChoiceIcon, Picker, type PickerChoice } from '../overlays/picker.tsx';

/** The members of a user's app that the pickers read. */
type PickableApp = {
  id: string;
  app_name: string | null;
  store_app_id: string | null;
  bundle_id: string | null;
  app_icon_url: string | null;
};

type HeaderPickerProps = {
  /** What is chosen here, for those who don't see the header. */
  name?: string;
  /** The choice as the button shows it. */
  label: string;
  icon?: string | null;
  value: string;
  /** Before all others, such as "All apps". */
  first?: PickerChoice | null;
  choices: readonly PickerChoice[];
  onChoose: (value: string) => void;
};

export function HeaderPicker({ name, label, icon, ...picker }: HeaderPickerProps) {
  return (
    <Picker name={name ?? 'App'} align="end" {...picker}>
      <Button
        variant="secondary"
        size="sm"
        aria-label={name}
        aria-description={name && label}
        className="max-w-50"
      >
        <ChoiceIcon src={icon} />
        <span className="truncate" title={label}>
          {label}
        </span>
        <ChevronDown aria-hidden className="text-muted" />
      </Button>
    </Picker>
  );
}

const ALL = 'all';

type HeaderAppSelectProps = {
  apps: readonly PickableApp[];
  /** An app's `id`, or "all". */
  value: string;
  onChange: (value: string) => void;
  showAll?: boolean;
  allLabel?: string;
};

export function HeaderAppSelect({
  apps,
  value,
  onChange,
  showAll = true,
  allLabel = 'All apps',
}: HeaderAppSelectProps) {
  if (apps.length === 0) return null;
  const selected = value === ALL ? undefined : apps.find((app) => app.id === value);
  const choices = apps.map((app) => ({
    value: app.id,
    label: appLabel(app),
    icon: app.app_icon_url,
  }));
  return (
    <HeaderPicker
      label={value === ALL ? allLabel : appLabel(selected)}
      icon={selected?.app_icon_url}
      value={value}
      first={showAll ? { value: ALL, label: allLabel } : null}
      choices={choices}
      onChoose={onChange}
    />
  );
}

const appLabel = (app: PickableApp | undefined) => app?.app_name || app?.store_app_id || 'App';

type HeaderPackageSelectProps = {
  packages: readonly { packageName: string }[];
  apps: readonly PickableApp[];
  selectedPackage: string | null;
  onSelect: (packageName: string) => void;
};

export function HeaderPackageSelect({
  packages,
  apps,
  selectedPackage,
  onSelect,
}: HeaderPackageSelectProps) {
  if (packages.length === 0) return null;
  const describe = (packageName: string): PickerChoice => {
    const app = apps.find(
      (candidate) => candidate.store_app_id === packageName || candidate.bundle_id === packageName,
    );
    return { value: packageName, label: app?.app_name || packageName, icon: app?.app_icon_url };
  };
  const selected = selectedPackage ? describe(selectedPackage) : null;
  return (
    <HeaderPicker
      label={selected?.label ?? 'Package'}
      icon={selected?.icon}
      value={selectedPackage ?? ''}
      choices={packages.map((entry) => describe(entry.packageName))}
      onChoose={onSelect}
    />
  );
}

export const ALL_TIME_DAYS = 36_500;

export const ANALYTICS_RANGE_OPTIONS = [
  { days: ALL_TIME_DAYS, label: 'All time' },
  { days: 7, label: 'Last 7 days' },
  { days: 14, label: 'Last 14 days' },
  { days: 28, label: 'Last 28 days' },
  { days: 30, label: 'Last 30 days' },
  { days: 90, label: 'Last 90 days' },
  { days: 180, label: 'Last 180 days' },
] as const;

type AnalyticsRangeSelectProps = {
  /** In days. */
  value: number;
  onChange: (days: number) => void;
  hideAllTime?: boolean;
  className?: string;
};

/** How many days back a view looks. */
export function AnalyticsRangeSelect({
  value,
  onChange,
  hideAllTime = false,
  className,
}: AnalyticsRangeSelectProps) {
  const options = ANALYTICS_RANGE_OPTIONS.filter(
    (option) => !hideAllTime || option.days < ALL_TIME_DAYS,
  );
  return (
    <Choice
      aria-label="Range"
      size="sm"
      options={options.map(({ days, label }) => ({ value: String(days), label }))}
      value={String(value)}
      onChange={(days) => onChange(Number(days))}
      className={className}
    />
  );
}
