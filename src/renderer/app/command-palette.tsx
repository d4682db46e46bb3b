import {
  CloudDownload,
  MessagesSquare,
  Plus,
  ScanSearch,
  Settings,
  Settings2,
  Sparkles,
  SquareTerminal,
} from 'lucide-react';
import { Fragment, type ReactNode, useState } from 'react';
import { LOCAL_SYNCS } from '#common/datasets.ts';
import { capabilityLabel, providerLabel } from '#common/providers.ts';
import { pagesOf } from '#renderer/app-page/tabs.tsx';
import { isConnected } from '#renderer/app-stores/local-data/sync-action.tsx';
import { SECTIONS } from '#renderer/cofounder/sections.tsx';
import { SETTINGS_TABS } from '#renderer/cofounder/settings/page/settings-page.tsx';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { LocalDatasetIcon } from '#renderer/data/beta-and-brands.tsx';
import { hostedService } from '#renderer/data/bridge.ts';
import { appTitle } from '#renderer/data/user-apps.ts';
import { seoTabs } from '#renderer/seo/workspace/tabs.ts';
import { settingsNavItems } from '#renderer/settings/sections.tsx';
import { useTerminalStore } from '#renderer/terminal/store.ts';
import { SHORT_LIST } from '#renderer/ui/findable.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import {
  CommandDialog,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
} from '#renderer/ui/overlays/command.tsx';
import { openAskWindow } from './ask-window-store.ts';
import { OFFERED_DATASETS } from './local-data/panels.ts';
import type { DashboardView, NavigateOptions, Shell } from './shell.ts';
import { hasView, VIEWS, type ViewEntry } from './views.tsx';

type ViewCommand = {
  text: string;
  /** In place of the view's own. */
  icon?: Icon;
  /** The words by which it is found, beside its text and the view's own name. */
  search: string;
  view: DashboardView;
  options?: NavigateOptions;
  /** Shows it beside the window, where the browser can. */
  openBeside?: () => boolean;
};

/** Those whose view exists are offered. */
const VIEW_COMMANDS: readonly ViewCommand[] = [
  { text: 'Overview', search: 'overview home', view: 'overview' },
  { text: 'Co-founder', search: 'cofounder agent', view: 'cofounder' },
  {
    text: 'Ask co-founder',
    icon: Sparkles,
    search: 'ask cofounder overlay on top',
    view: 'cofounder',
    options: { cofounderSection: 'chat' },
    openBeside: openAskWindow,
  },
  {
    text: 'Co-founder chat',
    icon: MessagesSquare,
    search: 'cofounder chat',
    view: 'cofounder',
    options: { cofounderSection: 'chat' },
  },
  { text: 'Local Chat', search: 'local chat ollama llm', view: 'local-chat' },
  { text: 'Reviews', search: 'reviews bad stars ratings reply', view: 'reviews' },
  {
    text: 'Ads Intelligence',
    search: 'ads intelligence campaigns budgets spend export csv',
    view: 'ads',
  },
  { text: 'Local Data', search: 'local data', view: 'local-data' },
  { text: 'App Intelligence', search: 'app intelligence prices purchases', view: 'intelligence' },
  {
    text: 'AI Visibility',
    search: 'ai visibility chatgpt',
    view: 'ai-visibility',
  },
  {
    text: 'SEO',
    search: 'seo google rank tracker keywords backlinks',
    view: 'seo',
  },
  {
    text: 'Social Media',
    search: 'social media posts calendar slideshow x twitter linkedin',
    view: 'social-media',
  },
  { text: 'UGC', search: 'ugc studio video clips creators', view: 'ugc' },
];

/** A view that has none of its own goes by its name. */
function commandsOf({ id, label, isUnlisted }: ViewEntry): ViewCommand[] {
  const own = VIEW_COMMANDS.filter(({ view }) => view === id);
  return own.length > 0 || isUnlisted ? own : [{ view: id, text: label, search: '' }];
}

type Entry = { key: string; search: string; icon?: ReactNode; text: string; run: () => void };
type Group = {
  heading: string;
  entries: Entry[];
  /** Too many to list: only so many of those that answer to what was typed. */
  most?: number;
};

export function groupsOf(shell: Shell): Group[] {
  const groups: Group[] = [
    {
      heading: 'Your Apps',
      // All of many would stand before every page.
      most: shell.apps.length > SHORT_LIST ? SHORT_LIST : undefined,
      entries: hasView('app')
        ? shell.apps.map((app) => ({
            key: app.id,
            search: `app ${app.app_name || app.app_id} ${app.developer_name ?? ''}`,
            icon: <AppMark app={app} className="size-4 rounded-[4px] text-caption" />,
            text: appTitle(app),
            run: () => shell.navigate('app', { appId: app.id }),
          }))
        : [],
    },
    {
      heading: 'In Your Apps',
      most: 6,
      entries: shell.apps.flatMap((app) =>
        pagesOf(app).map(({ id, page, search }) => ({
          key: `${app.id}-${id}`,
          search,
          icon: <AppMark app={app} className="size-4 rounded-[4px] text-caption" />,
          text: `${appTitle(app)}: ${page}`,
          run: () => shell.navigate('app', { appId: app.id, appTab: id }),
        })),
      ),
    },
    {
      heading: 'Navigation',
      entries: VIEWS.flatMap((view) =>
        commandsOf(view).map(({ icon: Mark = view.icon, ...command }) => ({
          key: command.text,
          search: `${command.search} ${command.text} ${view.label}`,
          icon: <Mark aria-hidden />,
          text: command.text,
          run: () => {
            if (!command.openBeside?.()) shell.navigate(view.id, command.options);
          },
        })),
      ),
    },
    {
      heading: 'Co-founder',
      entries: SECTIONS.filter(({ section }) => section !== 'chat').map((one) => ({
        key: `cofounder-${one.section}`,
        search: `launchmate cofounder ${one.search}`,
        icon: <one.icon aria-hidden />,
        text: `Co-founder ${one.label.toLowerCase()}`,
        run: () => shell.navigate('cofounder', { cofounderSection: one.section }),
      })),
    },
    {
      heading: 'Co-founder Settings',
      most: SETTINGS_TABS.length,
      entries: SETTINGS_TABS.map(({ id, label, search }) => ({
        key: `cofounder-settings-${id}`,
        search: `launchmate cofounder ${search}`,
        icon: <Settings2 aria-hidden />,
        text: `Co-founder settings: ${label}`,
        run: () => shell.goTo('cofounder', { section: 'settings', search: { tab: id } }),
      })),
    },
    {
      heading: 'SEO',
      entries: seoTabs(hostedService().isLocal).map(({ screen, label }) => ({
        key: `seo-${screen}`,
        search: `seo google ${label}`,
        icon: <ScanSearch aria-hidden />,
        text: `SEO ${label.toLowerCase()}`,
        run: () => shell.goTo('seo', { ...shell.places.seo, screen }),
      })),
    },
    {
      heading: 'Local Data',
      entries: hasView('local-data')
        ? OFFERED_DATASETS.map((dataset) => ({
            key: dataset.id,
            search: `local ${dataset.description} ${Object.values(dataset.tables).join(' ')}`,
            icon: <LocalDatasetIcon datasetId={dataset.id} />,
            text: dataset.label,
            run: () => shell.navigate('local-data', { localDataset: dataset.id }),
          }))
        : [],
    },
    { heading: 'Sync', entries: syncsOf(shell) },
    {
      heading: 'Settings',
      entries: settingsNavItems().map((item) => ({
        key: `settings-${item.id}`,
        search: `settings ${item.label} ${item.search}`,
        icon: <item.icon aria-hidden />,
        text: item.label,
        run: () => shell.openSettings(item.id),
      })),
    },
    {
      heading: 'Actions',
      entries: [
        {
          key: 'add-app',
          search: 'add app',
          icon: <Plus aria-hidden />,
          text: 'Add App',
          run: shell.openAddApp,
        },
        {
          key: 'terminal',
          search: 'terminal shell command line',
          icon: <SquareTerminal aria-hidden />,
          text: 'Terminal',
          run: () => useTerminalStore.getState().setOpen(true),
        },
        {
          key: 'settings',
          search: 'settings',
          icon: <Settings aria-hidden />,
          text: 'Settings',
          run: () => shell.openSettings(),
        },
      ],
    },
  ];
  return groups.filter(({ entries }) => entries.length > 0);
}

/** Of what is connected. Each shows how it goes on the page of its provider. */
const syncsOf = ({ overview, openSettings, runLocalSync }: Shell): Entry[] =>
  LOCAL_SYNCS.filter(({ provider }) => isConnected(provider, overview?.connections ?? [])).map(
    ({ provider, capability, hint }) => {
      const text = `Sync ${providerLabel(provider)} ${capabilityLabel(capability).toLowerCase()}`;
      return {
        key: `sync-${provider}-${capability}`,
        search: `${text} ${hint}`,
        icon: <CloudDownload aria-hidden />,
        text,
        run: () => {
          openSettings('sync', provider);
          runLocalSync({ provider, capability }).catch(console.warn);
        },
      };
    },
  );

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

/**
 * Every typed word must begin one of the entry's. Those of its name count before the others by which it
 * is found, such as an app's maker.
 */
function qualityOf({ text, search }: Entry, typed: readonly string[]): number {
  const [named, known] = [wordsOf(text), wordsOf(search)];
  const qualities = typed.map((start) => {
    const begins = (word: string) => word.startsWith(start);
    if (named.includes(start)) return 4;
    if (named.some(begins)) return 3;
    return known.includes(start) ? 2 : Number(known.some(begins));
  });
  return qualities.includes(0) ? 0 : qualities.reduce((sum, one) => sum + one, 0);
}

/** What answers to the typed text, the best first, groups by their best entry. */
export function matchingGroups(groups: readonly Group[], typed: string): readonly Group[] {
  const words = wordsOf(typed);
  if (words.length === 0) return groups.filter(({ most }) => most === undefined);
  return groups
    .map(({ heading, entries, most }) => {
      const ranked = entries
        .map((entry) => ({ entry, quality: qualityOf(entry, words) }))
        .filter(({ quality }) => quality > 0)
        .sort((a, b) => b.quality - a.quality)
        .slice(0, most);
      return { heading, entries: ranked.map(({ entry }) => entry), best: ranked[0]?.quality ?? 0 };
    })
    .filter(({ best }) => best > 0)
    .sort((a, b) => b.best - a.best);
}

type CommandPaletteProps = {
  shell: Shell;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

export function DesktopCommandPalette({ shell, open, onOpenChange }: CommandPaletteProps) {
  return (
    <CommandDialog open={open} onOpenChange={onOpenChange} shouldFilter={false}>
      <Commands shell={shell} onChoose={() => onOpenChange(false)} />
    </CommandDialog>
  );
}

/** There only while the palette is open, so it always opens with an empty field. */
function Commands({ shell, onChoose }: { shell: Shell; onChoose: () => void }) {
  const [typed, setTyped] = useState('');
  return (
    <>
      <CommandInput
        autoFocus
        placeholder="Search pages, apps, tools…"
        value={typed}
        onValueChange={setTyped}
      />
      <CommandList>
        <CommandEmpty>No results found.</CommandEmpty>
        {matchingGroups(groupsOf(shell), typed).map((group, index) => (
          <Fragment key={group.heading}>
            {index > 0 && <CommandSeparator />}
            <CommandGroup heading={group.heading}>
              {group.entries.map((entry) => (
                <CommandItem
                  key={entry.key}
                  value={entry.key}
                  className="[&>svg]:size-4"
                  onSelect={() => {
                    onChoose();
                    entry.run();
                  }}
                >
                  {entry.icon}
                  <span className="truncate">{entry.text}</span>
                </CommandItem>
              ))}
            </CommandGroup>
          </Fragment>
        ))}
      </CommandList>
    </>
  );
}
