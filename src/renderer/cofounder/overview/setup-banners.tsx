/** For an owner whose co-founder isn't set up, or rests. */

import { TriangleAlert } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { setAppWizardOpen } from '../app-wizard/store.ts';
import { CofounderLink, type CofounderNav, cofounderPath, HOME_NAV } from '../navigation.tsx';

const MODELS: CofounderNav = { section: 'settings', search: { tab: 'models' } };

/** `onNavigate` leads to the co-founder's pages, where the wizard opens. */
export function SetupBanner({ onNavigate }: { onNavigate: (nav: CofounderNav) => void }) {
  const begin = () => {
    setAppWizardOpen(true);
    onNavigate(HOME_NAV);
  };
  return (
    <Panel tone="success" className="flex flex-row flex-wrap items-center gap-x-6 gap-y-3">
      <div className="grid min-w-60 flex-1 gap-1">
        <h2 className="font-semibold">Activate your Launchmate</h2>
        <p className="text-muted">
          Paste your App Store or Google Play link and we'll set everything up — keyword discovery,
          competitor tracking, and your first briefing. Or configure it manually in settings.
        </p>
      </div>
      <span className="flex gap-2">
        <Button variant="outline" size="sm" onClick={() => onNavigate(MODELS)}>
          Manual setup
        </Button>
        <Button size="sm" onClick={begin}>
          Get started
        </Button>
      </span>
    </Panel>
  );
}

export const PausedBanner = () => (
  <Panel tone="warning" padding="sm" className="flex flex-row items-center gap-2.5">
    <TriangleAlert aria-hidden className="size-4 shrink-0 text-warning" />
    <span className="font-medium">Co-founder is paused.</span>
    <span className="text-muted">No scheduled runs will fire.</span>
    <Button asChild variant="outline" size="xs" className="ml-auto">
      <CofounderLink href={cofounderPath({ section: 'settings' })}>Open settings</CofounderLink>
    </Button>
  </Panel>
);
