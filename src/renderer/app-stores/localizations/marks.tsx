/** How a language and its state look, in the table, the picker and the editor alike. */

import { Globe } from 'lucide-react';
import type { StorePlatform } from '#common/store-platform.ts';
import { localeCountry } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { type AppLocalization, hasDraft, isLive } from './store.ts';

export const LocaleFlag = ({ code }: { code: string }) => (
  <CountryFlag code={localeCountry(code)} />
);

const IMPORTED: Readonly<Record<StorePlatform, string>> = { apple: 'ASC', google: 'Play' };

type LocaleBadgesProps = Pick<AppLocalization, 'status' | 'published_at' | 'source'> & {
  store: StorePlatform;
  isWaiting: boolean;
};

export function LocaleBadges({ store, source, isWaiting, ...state }: LocaleBadgesProps) {
  const origin = source === 'import' ? IMPORTED[store] : source === 'cofounder' && 'AI';
  return (
    <span className="flex flex-wrap items-center gap-1">
      {isLive(state) && (
        <Badge variant="success" size="sm">
          <Globe aria-hidden className="size-3" />
          Live
        </Badge>
      )}
      {isWaiting && (
        <Badge variant="info" size="sm">
          Next version
        </Badge>
      )}
      {hasDraft(state) && (
        <Badge variant="outline" size="sm" className="text-muted">
          Draft
        </Badge>
      )}
      {origin && (
        <Badge variant="muted" size="sm">
          {origin}
        </Badge>
      )}
    </span>
  );
}
