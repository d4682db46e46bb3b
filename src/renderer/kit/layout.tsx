import { Database, Download, Star, X } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { type Column, DataTable } from '#renderer/ui/layout/data-table.tsx';
import {
  AnalyticsRangeSelect,
  HeaderAppSelect,
  HeaderPackageSelect,
} from '#renderer/ui/layout/header-pickers.tsx';
import {
  DashboardPageContent,
  DashboardPageHeader,
  PageEmptyState,
  PageMeta,
  PageSectionDescription,
} from '#renderer/ui/layout/page.tsx';
import {
  DashboardPanel,
  DashboardPanelBody,
  DashboardSection,
  Eyebrow,
  Panel,
  type PanelTone,
  SectionTitle,
  Separator,
} from '#renderer/ui/layout/panel.tsx';
import { ScrollArea } from '#renderer/ui/layout/scroll-area.tsx';
import { SettingsTabIntro } from '#renderer/ui/layout/settings-intro.tsx';
import type { Sorting } from '#renderer/ui/layout/sort-head.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { KpiTile, MetricGrid, type StatTone } from '#renderer/ui/layout/tiles.tsx';
import { VirtualList } from '#renderer/ui/layout/virtual-list.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Badge, DeltaBadge } from '#renderer/ui/states.tsx';
import { Exhibit } from './exhibit.tsx';

const TONES: PanelTone[] = [
  'default',
  'plain',
  'muted',
  'dashed',
  'success',
  'warning',
  'info',
  'highlight',
  'destructive',
];
const STAT_TONES: StatTone[] = ['default', 'accent', 'success', 'warning', 'destructive'];

const APPS = [
  ['tidepool', 'Tidepool', '1200000001', 'com.example.tidepool'],
  ['moss', 'Moss & Lichen: a rather long name for an app', '1200000002', 'com.example.moss'],
].map(([id = '', name = '', storeId = '', bundle = '']) => ({
  id,
  app_name: name,
  store_app_id: storeId,
  bundle_id: bundle,
  app_icon_url: null,
}));

export function LayoutExhibits() {
  return (
    <>
      <PageExhibit />
      <Exhibit name="Panel">
        {TONES.map((tone) => (
          <Panel key={tone} tone={tone} padding="sm" className="w-32">
            {tone}
          </Panel>
        ))}
      </Exhibit>
      <Exhibit name="KpiTile, MetricGrid" column>
        <MetricGrid columns="5">
          {STAT_TONES.map((tone) => (
            <KpiTile key={tone} tone={tone} icon={Star} label={tone} value="4.6" hint="of 5" />
          ))}
        </MetricGrid>
      </Exhibit>
      <Exhibit name="DashboardPanel, DashboardSection">
        <div className="grid w-full items-start gap-4 sm:grid-cols-2">
          <DashboardPanel
            title="Downloads"
            description="First installs, all storefronts"
            action={
              <Button variant="outline" size="xs">
                Export
              </Button>
            }
          >
            <DashboardPanelBody>The body brings its own spacing.</DashboardPanelBody>
          </DashboardPanel>
          <DashboardPanel>Without a heading.</DashboardPanel>
          <DashboardSection title="Section" description="A frame without a surface">
            <p>Its content.</p>
          </DashboardSection>
          <div>
            <SectionTitle>Section title</SectionTitle>
            <Eyebrow>Eyebrow</Eyebrow>
            <Separator className="my-2" />
            <PageMeta>Synced 4 minutes ago</PageMeta>
            <PageSectionDescription>An explanation above a list.</PageSectionDescription>
          </div>
        </div>
      </Exhibit>
      <TableExhibit />
      <VirtualListExhibit />
      <TabsExhibit />
      <Exhibit name="PageEmptyState, SettingsTabIntro, ScrollArea" column>
        <PageEmptyState
          icon={Database}
          title="No local store data yet"
          description="Sync once to see downloads and proceeds here."
        >
          <Button size="sm">Sync now</Button>
        </PageEmptyState>
        <SettingsTabIntro title="Connections" description="Accounts that fill your dashboards." />
        <ScrollArea className="h-24 w-64 rounded-control border border-border p-2">
          {Array.from({ length: 12 }, (_, line) => (
            <p key={String(line)}>Line {line + 1}</p>
          ))}
        </ScrollArea>
      </Exhibit>
    </>
  );
}

function PageExhibit() {
  const [app, setApp] = useState('all');
  const [pack, setPack] = useState<string | null>(null);
  const [days, setDays] = useState(30);
  const [isActive, setIsActive] = useState(true);
  return (
    <Exhibit name="A page">
      <div className="w-full rounded-panel border border-border">
        <DashboardPageHeader
          title="Store analytics"
          inlineMeta={
            <Badge variant="info" dot>
              Local
            </Badge>
          }
          description="Downloads and proceeds of all your apps, as the stores report them a day later"
          extraActions={
            <>
              <HeaderPackageSelect
                packages={[{ packageName: 'com.example.moss' }, { packageName: 'com.other' }]}
                apps={APPS}
                selectedPackage={pack}
                onSelect={setPack}
              />
              <AnalyticsRangeSelect value={days} onChange={setDays} />
            </>
          }
          onRefresh={() => setDays(30)}
          appPicker={<HeaderAppSelect apps={APPS} value={app} onChange={setApp} />}
        />
        <DashboardPageContent maxWidth="5xl">
          <MetricGrid>
            <KpiTile
              label="Downloads"
              icon={Download}
              value="12.4K"
              delta={<DeltaBadge value={8.2} />}
              active={isActive}
              onClick={() => setIsActive(!isActive)}
            />
            <KpiTile
              label="Proceeds"
              value="$3,204"
              delta={<DeltaBadge value={-1.4} />}
              trailing={<Badge size="sm">USD</Badge>}
              onClick={() => setIsActive(!isActive)}
            />
            <KpiTile label="Rating" value="4.6" suffix="stars" hint="2,310 ratings" />
            <KpiTile label="Keywords" value={48} meta="6 in the top ten" href="#Layout" />
          </MetricGrid>
        </DashboardPageContent>
      </div>
    </Exhibit>
  );
}

type Storefront = { country: string; downloads: number; proceeds: number };

const STOREFRONTS: readonly Storefront[] = [
  { country: 'Germany', downloads: 4210, proceeds: 812 },
  { country: 'Norway', downloads: 2105, proceeds: 406 },
  { country: 'Japan', downloads: 1403, proceeds: 270.66 },
];

const COLUMNS: readonly Column<Storefront, 'country' | 'downloads'>[] = [
  { title: 'Storefront', sortKey: 'country', cell: ({ country }) => country },
  {
    title: 'Downloads',
    sortKey: 'downloads',
    startsDescending: true,
    numeric: true,
    cell: ({ downloads }) => <ShortFigure value={downloads} />,
  },
  { title: 'Proceeds', numeric: true, cell: ({ proceeds }) => formatUsd(proceeds) },
  {
    title: 'Actions',
    isTitleHidden: true,
    className: 'w-0',
    cell: ({ country }) => (
      <Button variant="ghost" size="icon-xs" aria-label={`Leave out ${country}`}>
        <X aria-hidden />
      </Button>
    ),
  },
];

function TableExhibit() {
  const [selected, setSelected] = useState('Norway');
  const [sorting, onSort] = useState<Sorting<'country' | 'downloads'>>({
    key: 'downloads',
    isDescending: true,
  });
  const rows = STOREFRONTS.toSorted(
    (one, other) =>
      (sorting.isDescending ? -1 : 1) * (one[sorting.key] > other[sorting.key] ? 1 : -1),
  );
  return (
    <Exhibit name="DashboardTablePanel, DataTable">
      <DashboardTablePanel
        title="Storefronts"
        description="Last 30 days"
        footer={<PageMeta>3 of 41 storefronts</PageMeta>}
      >
        <DataTable
          columns={COLUMNS}
          rows={rows}
          keyOf={({ country }) => country}
          onOpen={({ country }) => setSelected(country)}
          isSelected={({ country }) => country === selected}
          {...{ sorting, onSort }}
        />
      </DashboardTablePanel>
      <DashboardTablePanel title="Loading">
        <DataTable columns={COLUMNS} rows={undefined} keyOf={({ country }) => country} />
      </DashboardTablePanel>
      <DashboardTablePanel title="Empty">
        <DataTable
          columns={COLUMNS}
          rows={[]}
          keyOf={({ country }) => country}
          empty="No storefront had a download."
        />
      </DashboardTablePanel>
    </Exhibit>
  );
}

const REVIEWS = Array.from({ length: 10_000 }, (_, place) => `Review ${place + 1}`);

function VirtualListExhibit() {
  return (
    <Exhibit name="VirtualList">
      <div className="h-60 overflow-y-auto rounded-panel border border-border">
        <p className="p-3 text-muted">What stands above scrolls along.</p>
        <VirtualList
          aria-label="Reviews"
          items={REVIEWS}
          keyOf={(review) => review}
          estimatedHeight={40}
        >
          {(review, place) => (
            <p className="border-b border-border p-3">
              {review}
              {place % 3 === 0 && <span className="block text-muted">With a second line</span>}
            </p>
          )}
        </VirtualList>
      </div>
    </Exhibit>
  );
}

function TabsExhibit() {
  return (
    <Exhibit name="Tabs" column>
      {(['default', 'line'] as const).map((variant) => (
        <Tabs key={variant} defaultValue="overview">
          <TabsList variant={variant} aria-label={`Tabs (${variant})`}>
            <TabsTrigger value="overview">Overview</TabsTrigger>
            <TabsTrigger value="reviews">Reviews</TabsTrigger>
            <TabsTrigger value="releases" disabled>
              Releases
            </TabsTrigger>
          </TabsList>
          <TabsContent value="overview">The overview.</TabsContent>
          <TabsContent value="reviews">The reviews.</TabsContent>
        </Tabs>
      ))}
      <Tabs orientation="vertical" defaultValue="general">
        <TabsList aria-label="Vertical tabs">
          <TabsTrigger value="general">General</TabsTrigger>
          <TabsTrigger value="about">About</TabsTrigger>
        </TabsList>
        <TabsContent value="general">General settings.</TabsContent>
        <TabsContent value="about">About this application.</TabsContent>
      </Tabs>
    </Exhibit>
  );
}
