/** For which apps the co-founder does its daily work. Each switch saves at once. */

import { useId, useState } from 'react';
import { APPS_FOR_DIGEST } from '#common/cofounder-preferences.ts';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { useSession } from '#renderer/data/session.ts';
import {
  getUserAppLabel,
  type UserApp,
  useLiveApps,
  useSetCofounderEnabled,
  useSetCofounderIndividualDelivery,
} from '#renderer/data/user-apps.ts';
import { Button, Input, Label, Switch } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { findable, SHORT_LIST } from '#renderer/ui/findable.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';

export function AppsSubsection() {
  const { userId } = useSession();
  const [search, setSearch] = useState('');
  return (
    <QueryView
      query={useLiveApps(userId)}
      loading={<Placeholders />}
      failure="Couldn't load your apps"
      dense
      isEmpty={(apps) => apps.length === 0}
      empty={
        <EmptyState
          tone="dashed"
          dense
          title="No live apps yet"
          description="Mark an app as live in My Apps to enable co-founder runs."
        />
      }
    >
      {(apps) => {
        const isCombined = apps.filter(isBriefed).length >= APPS_FOR_DIGEST;
        const wanted = search.trim().toLowerCase();
        const found = findable(apps, getUserAppLabel).filter((app) =>
          getUserAppLabel(app).toLowerCase().includes(wanted),
        );
        return (
          <>
            {isCombined && (
              <p className="text-muted">
                With multiple apps, daily briefings are sent as one consolidated email and Telegram
                message. Enable separate delivery below for apps that should get their own full
                briefing.
              </p>
            )}
            {apps.length > SHORT_LIST && (
              <ManyApps apps={found} userId={userId ?? ''} search={search} onSearch={setSearch} />
            )}
            {found.map((app) => (
              <AppRow key={app.id} app={app} userId={userId ?? ''} isCombined={isCombined} />
            ))}
          </>
        );
      }}
    </QueryView>
  );
}

const isBriefed = (app: UserApp) => app.cofounder_enabled;

const Placeholders = () => (
  <>
    <Skeleton className="h-10" />
    <Skeleton className="h-10" />
  </>
);

type ManyAppsProps = {
  /** Those that the search leaves. */
  apps: readonly UserApp[];
  userId: string;
  search: string;
  onSearch: (search: string) => void;
};

function ManyApps({ apps, userId, search, onSearch }: ManyAppsProps) {
  const enable = useSetCofounderEnabled(userId);
  const running = apps.filter(isBriefed).length;
  const switchAll = (enabled: boolean) => {
    const changed = apps.filter((app) => isBriefed(app) !== enabled);
    enable.mutate({ rowIds: changed.map(({ id }) => id), enabled });
  };
  return (
    <div className="grid gap-3">
      <div className="flex flex-wrap items-center gap-2">
        <Input
          type="search"
          aria-label="Search apps"
          placeholder="Search apps…"
          className="w-56"
          value={search}
          onChange={({ target }) => onSearch(target.value)}
        />
        <span className="mr-auto ml-2 text-muted">
          {formatNumber(running)} of {formatNumber(apps.length)} run daily
        </span>
        <Button
          variant="outline"
          size="sm"
          disabled={enable.isPending || running === apps.length}
          onClick={() => switchAll(true)}
        >
          All on
        </Button>
        <Button
          variant="outline"
          size="sm"
          disabled={enable.isPending || running === 0}
          onClick={() => switchAll(false)}
        >
          All off
        </Button>
      </div>
      <Failure error={enable.error} />
    </div>
  );
}

type AppRowProps = { app: UserApp; userId: string; isCombined: boolean };

function AppRow({ app, userId, isCombined }: AppRowProps) {
  const id = useId();
  const enable = useSetCofounderEnabled(userId);
  const deliver = useSetCofounderIndividualDelivery(userId);
  const error = enable.error ?? deliver.error;
  const isOn = app.cofounder_enabled;
  return (
    <div className="grid gap-3">
      <div className="flex items-center gap-3">
        <AppMark app={app} className="size-8 rounded-control" />
        <div className="min-w-0 flex-1">
          <label htmlFor={id} className="block truncate font-medium">
            {app.app_name || app.bundle_id || String(app.app_id)}
          </label>
          <span className="text-label text-muted">{isOn ? 'Runs daily' : 'Not running'}</span>
        </div>
        {isOn && (
          <Badge variant="muted" size="sm">
            Active
          </Badge>
        )}
        <Switch
          id={id}
          checked={isOn}
          disabled={enable.isPending}
          onCheckedChange={(enabled) => enable.mutate({ rowIds: [app.id], enabled })}
        />
      </div>
      {isCombined && isOn && (
        <div className="flex flex-wrap gap-x-6 gap-y-2 pl-11">
          <DeliverySwitch
            label="Separate email briefing"
            checked={app.cofounder_individual_email}
            disabled={deliver.isPending}
            onChange={(individualEmail) => deliver.mutate({ rowId: app.id, individualEmail })}
          />
          <DeliverySwitch
            label="Separate Telegram briefing"
            checked={app.cofounder_individual_telegram}
            disabled={deliver.isPending}
            onChange={(individualTelegram) => deliver.mutate({ rowId: app.id, individualTelegram })}
          />
        </div>
      )}
      <Failure error={error} />
    </div>
  );
}

type DeliverySwitchProps = {
  label: string;
  checked: boolean;
  disabled: boolean;
  onChange: (isOn: boolean) => void;
};

function DeliverySwitch({ label, checked, disabled, onChange }: DeliverySwitchProps) {
  const id = useId();
  return (
    <div className="flex items-center gap-2">
      <Switch id={id} size="sm" checked={checked} disabled={disabled} onCheckedChange={onChange} />
      <Label htmlFor={id} className="text-muted">
        {label}
      </Label>
    </div>
  );
}
