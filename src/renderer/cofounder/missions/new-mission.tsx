/** Has a mission proposed for one of the owner's apps; nothing runs before it is approved. */

import { type FormEvent, useId } from 'react';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { normalizePlatform, useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { useChosenApp } from '../chosen-app.ts';
import { useCreateMission } from '../data/missions.ts';

export function NewMission() {
  const { userId } = useSession();
  const builds = useUserApps(userId).data ?? [];
  const apps = builds.filter((app) => app.is_live && normalizePlatform(app.platform) === 'apple');
  const [appId, setAppId] = useChosenApp(apps);
  const [locales, setLocales] = useUnsaved('mission languages', '');
  const create = useCreateMission();
  const hintId = useId();
  if (appId === null) return null;

  const propose = (event: FormEvent) => {
    event.preventDefault();
    const targetLocales = locales.split(/[\s,]+/).filter(Boolean);
    // Also when the page was left meanwhile.
    create.mutateAsync({ appId, ...(targetLocales.length > 0 && { targetLocales }) }).then(
      () => setLocales(''),
      () => undefined,
    );
  };
  return (
    <form onSubmit={propose} className="grid gap-2">
      <div className="flex flex-wrap items-center gap-2">
        <AppPicker apps={apps} value={appId} onChange={setAppId} />
        <Input
          aria-label="New languages"
          aria-describedby={hintId}
          value={locales}
          onChange={(event) => setLocales(event.target.value)}
          placeholder="New languages, such as de-DE, ja"
          className="h-7 min-w-48 flex-1 text-label"
        />
        <Button type="submit" size="sm" isBusy={create.isPending}>
          Propose a mission
        </Button>
      </div>
      <p id={hintId} className="text-label text-muted">
        Without any, the languages are those of the markets that already download the app.
      </p>
      <Failure error={create.error} />
    </form>
  );
}
