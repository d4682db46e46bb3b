import { Bell, ChartLine, List, Plus, Table2, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import {
  Button,
  type ButtonSize,
  type ButtonVariant,
  buttonVariants,
  Checkbox,
  Input,
  Label,
  SegmentedControl,
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectSeparator,
  SelectTrigger,
  SelectValue,
  Switch,
  Textarea,
} from '#renderer/ui/controls.tsx';
import { Exhibit } from './exhibit.tsx';

const VARIANTS: ButtonVariant[] = [
  'default',
  'outline',
  'secondary',
  'ghost',
  'destructive',
  'link',
];
const SIZES: ButtonSize[] = ['xs', 'sm', 'md', 'lg'];
const ICON_SIZES: ButtonSize[] = ['icon-xs', 'icon-sm', 'icon'];
const MANY_COUNTRIES = Array.from({ length: 40 }, (_, index) => `Storefront ${index + 1}`);

export function ControlsExhibits() {
  return (
    <>
      <Exhibit name="Button">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant}>
            {variant}
          </Button>
        ))}
      </Exhibit>
      <Exhibit name="Button, disabled and busy">
        {VARIANTS.map((variant) => (
          <Button key={variant} variant={variant} disabled>
            {variant}
          </Button>
        ))}
        <Button isBusy>
          <Plus aria-hidden />
          Add app
        </Button>
        <Button variant="ghost" size="icon-sm" aria-label="Delete" isBusy>
          <Trash2 aria-hidden />
        </Button>
      </Exhibit>
      <Exhibit name="Button, sizes">
        {SIZES.map((size) => (
          <Button key={size} variant="outline" size={size}>
            <Plus aria-hidden />
            Add app ({size})
          </Button>
        ))}
        {ICON_SIZES.map((size) => (
          <Button key={size} variant="outline" size={size} aria-label={`Alerts (${size})`}>
            <Bell aria-hidden />
          </Button>
        ))}
        <a href="#Controls" className={buttonVariants({ variant: 'secondary', size: 'sm' })}>
          To the controls
        </a>
        <Button variant="ghost" size="icon-sm" aria-pressed aria-label="Pressed">
          <Bell aria-hidden />
        </Button>
      </Exhibit>
      <Fields />
      <Selects />
      <Choices />
    </>
  );
}

function Fields() {
  const id = useId();
  return (
    <Exhibit name="Input, Textarea, Label">
      <div className="grid w-full gap-4 sm:grid-cols-3">
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={`${id}name`}>App name</Label>
          <Input id={`${id}name`} placeholder="Tidepool" />
        </div>
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={`${id}key`}>API key</Label>
          <Input id={`${id}key`} type="password" defaultValue="made-up" autoComplete="off" />
        </div>
        <div className="flex flex-col gap-1.5">
          <Label htmlFor={`${id}bad`}>Bundle id</Label>
          <Input id={`${id}bad`} defaultValue="no dots here" aria-invalid />
        </div>
        <Input aria-label="Disabled" defaultValue="Disabled" disabled />
        <Input aria-label="From" type="date" defaultValue="2026-03-14" />
        <Input aria-label="Report" type="file" />
        <Textarea aria-label="Notes" placeholder="Release notes" />
        <Textarea aria-label="Disabled notes" defaultValue="Disabled" disabled />
        <Textarea aria-label="Invalid notes" defaultValue="Too long" aria-invalid />
      </div>
    </Exhibit>
  );
}

function Selects() {
  const [range, setRange] = useState('');
  const [storefront, setStorefront] = useState('Storefront 20');
  return (
    <Exhibit name="Select">
      <Select value={range} onValueChange={setRange}>
        <SelectTrigger className="w-44" aria-label="Range">
          <SelectValue placeholder="Choose a range" />
        </SelectTrigger>
        <SelectContent>
          <SelectGroup>
            <SelectLabel>Days</SelectLabel>
            <SelectItem value="7">Last 7 days</SelectItem>
            <SelectItem value="30">Last 30 days</SelectItem>
          </SelectGroup>
          <SelectSeparator />
          <SelectItem value="all">
            <ChartLine aria-hidden className="size-3.5" />
            All time
          </SelectItem>
          <SelectItem value="custom" disabled>
            Custom
          </SelectItem>
        </SelectContent>
      </Select>
      <Select value={storefront} onValueChange={setStorefront}>
        <SelectTrigger size="sm" aria-label="Storefront">
          <SelectValue>{(value) => `In ${value}`}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {MANY_COUNTRIES.map((country) => (
            <SelectItem key={country} value={country}>
              {country}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <Select value={storefront} onValueChange={setStorefront}>
        <SelectTrigger aria-label="Storefront over the trigger" aria-invalid>
          <SelectValue />
        </SelectTrigger>
        <SelectContent alignItemWithTrigger>
          {MANY_COUNTRIES.map((country) => (
            <SelectItem key={country} value={country}>
              {country}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <Select value="7" disabled>
        <SelectTrigger aria-label="Disabled">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          <SelectItem value="7">Last 7 days</SelectItem>
        </SelectContent>
      </Select>
    </Exhibit>
  );
}

function Choices() {
  const [isOn, setIsOn] = useState(true);
  const [view, setView] = useState<'chart' | 'list' | 'table'>('chart');
  return (
    <>
      <Exhibit name="Checkbox, Switch">
        <Label>
          <Checkbox checked={isOn} onCheckedChange={setIsOn} />
          Weekly summary
        </Label>
        <Checkbox aria-label="Some chosen" checked="indeterminate" />
        <Checkbox aria-label="Invalid" aria-invalid />
        <Checkbox aria-label="Off, disabled" disabled />
        <Checkbox aria-label="On, disabled" checked disabled />
        <Switch aria-label="Alerts" checked={isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="Alerts, small" size="sm" checked={isOn} onCheckedChange={setIsOn} />
        <Switch aria-label="Disabled" disabled />
        <Switch aria-label="Disabled, on" checked disabled />
      </Exhibit>
      <Exhibit name="SegmentedControl">
        {(['sm', 'xs'] as const).map((size) => (
          <SegmentedControl
            key={size}
            size={size}
            aria-label={`View (${size})`}
            value={view}
            onValueChange={setView}
            options={[
              { value: 'chart', label: 'Chart', icon: ChartLine },
              { value: 'list', label: 'List' },
              { value: 'table', icon: Table2, 'aria-label': 'Table' },
            ]}
          />
        ))}
        <SegmentedControl
          aria-label="One option disabled"
          value={view}
          onValueChange={setView}
          options={[
            { value: 'chart', label: 'Chart' },
            { value: 'list', icon: List, label: 'List', disabled: true, title: 'No list yet' },
            { value: 'table', icon: Trash2, 'aria-label': 'Delete' },
          ]}
        />
        <SegmentedControl
          aria-label="Disabled"
          disabled
          value="chart"
          onValueChange={setView}
          options={[
            { value: 'chart', label: 'Chart' },
            { value: 'list', label: 'List' },
          ]}
        />
      </Exhibit>
    </>
  );
}
