import type { ReactNode } from 'react';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { ofApp } from './ai-visibility-view.tsx';
import { AppVisibility, type KeyPlaces } from './app-visibility.tsx';

type AiVisibilityTabProps = {
  app: UserApp;
  country: string;
  /** Chooses the country. */
  picker: ReactNode;
} & KeyPlaces;

/** On the app's own page, whose tab leaves a margin that bars don't need. */
export function AiVisibilityTab({ app, country, picker, ...page }: AiVisibilityTabProps) {
  usePageHeaderExtension({ extraActions: picker });
  const shown = { ...ofApp(app), ...page, country };
  return (
    <div className="-m-6">
      <AppVisibility key={`${app.app_id} ${country}`} {...shown} isTab />
    </div>
  );
}
