/** The SEO workspace: one project, and a screen for each thing to know of it. */

import type { UserApp } from '#renderer/data/user-apps.ts';
import { type SeoPlace, SeoProjectProvider } from './context.tsx';
import { SeoShell } from './shell.tsx';
import { ShownScreen } from './shown-screen.tsx';

type SeoViewProps = {
  /** All builds. */
  apps: readonly UserApp[];
  place: SeoPlace;
  onPlaceChange: (place: SeoPlace) => void;
};

export function SeoView({ apps, ...place }: SeoViewProps) {
  return (
    <SeoProjectProvider {...place}>
      <SeoShell apps={apps}>
        <ShownScreen apps={apps} />
      </SeoShell>
    </SeoProjectProvider>
  );
}
