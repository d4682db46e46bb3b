/** Who reads a document. */

import type { DocumentVisibility } from '#common/api/documents.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';

export const VISIBILITY_OPTIONS: readonly {
  value: DocumentVisibility;
  label: string;
  hint: string;
}[] = [
  {
    value: 'agents',
    label: 'Your co-founder and you',
    hint: 'It looks things up here, and keeps the document current.',
  },
  { value: 'private', label: 'Only you', hint: 'Your co-founder never sees it.' },
];

/** Stands for no single app where a choice needs a value. */
export const COMPANY_SCOPE = 'company';

export const scopeValue = (value: string): string | null =>
  !value || value === COMPANY_SCOPE ? null : value;

export function appNameOf(appId: string, apps: readonly UserApp[]): string {
  const app = apps.find(({ app_id }) => String(app_id) === appId);
  return app ? appTitle(app) : `app ${appId}`;
}
