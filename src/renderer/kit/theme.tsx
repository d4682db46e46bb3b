import { Exhibit } from './exhibit.tsx';

const SURFACES = ['bg-window', 'bg-card', 'bg-raised', 'bg-muted'];
const TEXTS = ['text-foreground', 'text-muted', 'text-faint'];
const STATE_TEXTS = [
  'text-success',
  'text-warning',
  'text-info',
  'text-highlight',
  'text-destructive',
];
const SERIES = [
  'bg-series-1',
  'bg-series-2',
  'bg-series-3',
  'bg-series-4',
  'bg-series-5',
  'bg-series-6',
];
const SIZES = [
  'text-figure',
  'text-title',
  'text-section',
  'text-body',
  'text-label',
  'text-caption',
];

export function ThemeExhibits() {
  return (
    <>
      <Exhibit name="Text on each surface">
        {SURFACES.map((surface) => (
          <div
            key={surface}
            className={`flex w-56 flex-col rounded-panel border border-border p-3 ${surface}`}
          >
            <span className="font-mono text-caption text-muted">{surface}</span>
            {[...TEXTS, ...STATE_TEXTS].map((text) => (
              <span key={text} className={text} data-contrast="">
                {text}
              </span>
            ))}
          </div>
        ))}
      </Exhibit>
      <Exhibit name="Series">
        {SERIES.map((series) => (
          <span key={series} className={`h-8 w-24 rounded-control ${series}`} title={series} />
        ))}
      </Exhibit>
      <Exhibit name="Type" column>
        {SIZES.map((size) => (
          <span key={size} className={size}>
            {size}: 1,204 downloads on 14 March
          </span>
        ))}
        <span className="font-mono">font-mono: com.example.tidepool 0O1lI</span>
      </Exhibit>
    </>
  );
}
