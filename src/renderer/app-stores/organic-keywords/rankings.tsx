/** The ranked keywords of one build in one storefront, with those that the owner has hidden. */

import { ChevronRight, EyeOff, RotateCcw } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { counted } from '#common/counted.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import {
  dismissKeywordRankings,
  type KeywordRanking,
  restoreKeywordRankings,
} from '../keyword-store.ts';
import { useKeywordChange } from './queries.ts';
import { RankingsTable } from './rankings-table.tsx';

type RankingsProps = {
  userAppId: string;
  country: string;
  platform: StorePlatform;
  rankings: readonly KeywordRanking[];
  onOpen: (ranking: KeywordRanking) => void;
  empty: ReactNode;
};

export function Rankings({ userAppId, country, platform, rankings, onOpen, empty }: RankingsProps) {
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [showsHidden, setShowsHidden] = useState(false);
  const hiding = useKeywordChange((keywords: readonly string[]) =>
    dismissKeywordRankings(userAppId, country, keywords),
  );
  const restoring = useKeywordChange((keywords: readonly string[]) =>
    restoreKeywordRankings(userAppId, country, keywords),
  );
  const hide = (keywords: readonly string[]) =>
    hiding.mutate(keywords, {
      onSuccess: () => setSelected((chosen) => chosen.difference(new Set(keywords))),
    });
  const visible = rankings.filter(({ is_dismissed: isHidden }) => !isHidden);
  const hidden = rankings.filter(({ is_dismissed: isHidden }) => isHidden);
  const failure = hiding.error ?? restoring.error;
  if (rankings.length === 0) return empty;
  return (
    <>
      <Failure error={failure} />
      {selected.size > 0 && (
        <div className="flex items-center gap-2 text-label text-muted">
          {counted(selected.size, 'keyword')} selected
          <Button
            variant="soft"
            size="sm"
            isBusy={hiding.isPending}
            onClick={() => hide([...selected])}
          >
            <EyeOff aria-hidden />
            Hide
          </Button>
        </div>
      )}
      {visible.length > 0 && (
        <RankingsTable
          rankings={visible}
          platform={platform}
          selected={selected}
          onSelect={setSelected}
          busyKeyword={hiding.isPending ? (hiding.variables[0] ?? null) : null}
          onOpen={onOpen}
          onHide={(keyword) => hide([keyword])}
        />
      )}
      {hidden.length > 0 && (
        <section aria-label="Hidden keywords" className="flex flex-col items-start gap-2">
          <div className="flex items-center gap-2">
            <Button
              variant="ghost"
              size="sm"
              aria-expanded={showsHidden}
              onClick={() => setShowsHidden(!showsHidden)}
            >
              <ChevronRight
                aria-hidden
                className={cx('transition-transform', showsHidden && 'rotate-90')}
              />
              {counted(hidden.length, 'hidden keyword')}
            </Button>
            {showsHidden && (
              <Button
                variant="outline"
                size="sm"
                isBusy={restoring.isPending}
                onClick={() =>
                  restoring.mutate(
                    hidden.map(({ keyword }) => keyword),
                    { onSuccess: () => setShowsHidden(false) },
                  )
                }
              >
                <RotateCcw aria-hidden />
                Restore all
              </Button>
            )}
          </div>
          {showsHidden && (
            <div className="flex flex-wrap gap-1.5">
              {hidden.map(({ id, keyword }) => (
                <Badge key={id} variant="muted">
                  {keyword}
                </Badge>
              ))}
            </div>
          )}
        </section>
      )}
    </>
  );
}
