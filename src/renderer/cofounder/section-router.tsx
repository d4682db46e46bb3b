import { ErrorBoundary } from '#renderer/ui/error-boundary.tsx';
import { AppWizard } from './app-wizard/lazy-wizard.tsx';
import {
  type AreaLink,
  type CofounderNav,
  CofounderNavProvider,
  type CofounderSection,
  HOME_NAV,
} from './navigation.tsx';
import { SECTIONS } from './sections.tsx';
import { DamagedDatabase } from './settings/damaged-database.tsx';
import { useCofounderRuntime } from './settings/runtime.ts';
import { CofounderShell } from './shell.tsx';

type CofounderViewProps = {
  nav: CofounderNav;
  onNavigate: (nav: CofounderNav) => void;
  onOpenLink?: (link: AreaLink) => void;
};

const PAGES = SECTIONS.flatMap((entry) => (entry.detail ? [entry, entry.detail] : [entry]));

const hasPage = (section: CofounderSection) => PAGES.some((one) => one.section === section);

const pageOf = ({ section }: CofounderNav) => PAGES.find((one) => one.section === section)?.page;

/** The co-founder's area. Links may name pages that it doesn't have: they lead to its first one. */
export function CofounderView({ nav, onNavigate, onOpenLink }: CofounderViewProps) {
  const shown = pageOf(nav) ? nav : HOME_NAV;
  const { isDamaged } = useCofounderRuntime().data ?? {};
  return (
    <CofounderNavProvider
      nav={shown}
      onNavigate={onNavigate}
      hasPage={hasPage}
      onOpenLink={onOpenLink}
    >
      <CofounderShell>
        <ErrorBoundary resetKey={shown.section} className="min-h-full">
          {isDamaged && shown.section !== 'settings' ? <DamagedDatabase /> : pageOf(shown)?.(shown)}
        </ErrorBoundary>
      </CofounderShell>
      <AppWizard />
    </CofounderNavProvider>
  );
}
