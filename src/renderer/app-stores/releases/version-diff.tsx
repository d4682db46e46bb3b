import { Badge, EmptyState } from '#renderer/ui/states.tsx';
import { fieldsDiffer, type VersionFieldDef, type VersionTexts } from '../app-versions-store.ts';
import { UnifiedDiff } from '../unified-diff.tsx';
import type { ProductionMetadata } from './queries.ts';

type VersionHistoryDiffProps = {
  versionNumber: number;
  statusLabel: string;
  /** Those of the app's store. */
  fields: readonly VersionFieldDef[];
  /** What to do where none of the live texts is known. */
  hint: string;
  texts: VersionTexts;
  production: ProductionMetadata;
};

/** What the store would show otherwise after this version. */
export function VersionHistoryDiff({
  versionNumber,
  statusLabel,
  fields,
  hint,
  texts,
  production,
}: VersionHistoryDiffProps) {
  const known = fields.filter(({ field }) => production[field]);
  const changed = known.filter(({ field }) => fieldsDiffer(texts[field], production[field]));
  return (
    <section className="grid gap-3">
      <header className="flex items-center gap-2">
        <strong className="font-semibold">v{versionNumber}</strong>
        <Badge variant="outline" size="sm">
          {statusLabel}
        </Badge>
        <span className="text-muted">vs</span>
        <Badge variant="success" size="sm">
          production
        </Badge>
      </header>
      {known.length === 0 ? (
        <EmptyState dense tone="dashed" title="No production data available" description={hint} />
      ) : (
        changed.length === 0 && (
          <EmptyState dense tone="dashed" title="This version matches production" />
        )
      )}
      {changed.map(({ field, label }) => (
        <UnifiedDiff
          key={field}
          fileName={label}
          oldText={production[field]}
          newText={texts[field]}
        />
      ))}
    </section>
  );
}
