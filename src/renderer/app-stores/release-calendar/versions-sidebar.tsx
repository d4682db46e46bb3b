import { Badge } from '#renderer/ui/states.tsx';
import { type AppVersion, versionStatusKey } from '../app-versions-store.ts';
import { formatAppVersionDisplayName, STATUS_STYLES, versionDateLabel } from './entries.ts';

type ReleaseVersionsSidebarProps = {
  versions: readonly AppVersion[];
  onOpenVersion: (version: AppVersion) => void;
};

export function ReleaseVersionsSidebar({ versions, onOpenVersion }: ReleaseVersionsSidebarProps) {
  const newestFirst = versions.toSorted((a, b) => b.version_number - a.version_number);
  return (
    <section aria-label="Versions">
      <header className="flex items-baseline justify-between pb-1">
        <h4 className="font-semibold">Versions</h4>
        <span className="text-caption text-muted">{versions.length} total</span>
      </header>
      {versions.length === 0 && (
        <p className="text-label text-muted">No versions yet. Create a new release to start.</p>
      )}
      {newestFirst.map((version) => {
        const { color, label } = STATUS_STYLES[versionStatusKey(version)];
        return (
          <button
            key={version.id}
            type="button"
            onClick={() => onOpenVersion(version)}
            className="-mx-2 flex w-[calc(100%+1rem)] items-center gap-2 rounded-control px-2 py-1.5 text-left hover:bg-muted"
          >
            <span className="grid min-w-0 flex-1">
              <span className="truncate font-medium">{formatAppVersionDisplayName(version)}</span>
              <span className="text-caption text-muted">{versionDateLabel(version)}</span>
            </span>
            <Badge
              variant="outline"
              size="sm"
              style={{ color, borderColor: `color-mix(in srgb, ${color} 33%, transparent)` }}
            >
              {label}
            </Badge>
          </button>
        );
      })}
    </section>
  );
}
