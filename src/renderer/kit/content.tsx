import { ArrowUp, Paperclip } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Area, AreaChart, Bar, BarChart, CartesianGrid, XAxis, YAxis } from 'recharts';
import { Calendar } from '#renderer/ui/calendar.tsx';
import {
  CHART_AXIS,
  CHART_GRID,
  CHART_SERIES,
  ChartContainer,
  ChartTooltip,
  ChartTooltipContent,
} from '#renderer/ui/charts.tsx';
import { ConversationScroller } from '#renderer/ui/chat/conversation-scroller.tsx';
import { Markdown } from '#renderer/ui/chat/markdown.tsx';
import { Message, MessageContent } from '#renderer/ui/chat/message.tsx';
import {
  PromptInput,
  PromptInputAction,
  PromptInputActions,
  PromptInputTextarea,
} from '#renderer/ui/chat/prompt-input.tsx';
import { Reasoning, ReasoningContent, ReasoningTrigger } from '#renderer/ui/chat/reasoning.tsx';
import { CodeBlock, CodeBlockCode, CodeBlockGroup } from '#renderer/ui/code-block.tsx';
import { Button, Input, Switch } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { TabsContent, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import {
  DataSourceSecretRow,
  DataSourceSecretsSection,
  RadioGrid,
  SettingsFieldStack,
  SettingsGroup,
  SettingsPageShell,
  SettingsRow,
  SettingsStickyFooter,
  SettingsTabsBar,
  Subsection,
} from '#renderer/ui/settings-page.tsx';
import { Exhibit } from './exhibit.tsx';

const DAYS = Array.from({ length: 30 }, (_, day) => ({
  day: `Mar ${day + 1}`,
  ios: Math.round(420 + 90 * Math.sin(day / 3) + day * 6),
  android: Math.round(250 + 60 * Math.cos(day / 4) + day * 2),
}));

const STORES = {
  ios: { label: 'App Store', color: 'var(--color-series-1)' },
  android: { label: 'Google Play', color: 'var(--color-series-2)' },
};

export function ChartExhibits() {
  const [day, setDay] = useState<Date | undefined>(new Date(2026, 2, 14));
  return (
    <>
      <Exhibit name="ChartContainer, ChartTooltipContent">
        <div className="grid w-full gap-4 sm:grid-cols-2">
          <DashboardPanel title="Downloads a day">
            <DashboardPanelBody>
              <ChartContainer config={STORES} className="h-52">
                <AreaChart data={DAYS} title="Downloads a day">
                  <CartesianGrid {...CHART_GRID} />
                  <XAxis dataKey="day" minTickGap={48} {...CHART_AXIS} />
                  <YAxis width={36} tickCount={4} {...CHART_AXIS} />
                  <ChartTooltip content={<ChartTooltipContent />} />
                  {Object.keys(STORES).map((store) => (
                    <Area
                      key={store}
                      dataKey={store}
                      stroke={`var(--color-${store})`}
                      fill={`var(--color-${store})`}
                      {...CHART_SERIES}
                    />
                  ))}
                </AreaChart>
              </ChartContainer>
            </DashboardPanelBody>
          </DashboardPanel>
          <DashboardPanel title="Proceeds a day (USD)">
            <DashboardPanelBody>
              <ChartContainer
                config={{ ios: { label: 'Proceeds', color: 'var(--color-series-3)' } }}
                className="h-52"
              >
                <BarChart data={DAYS} title="Proceeds a day">
                  <CartesianGrid {...CHART_GRID} />
                  <XAxis dataKey="day" minTickGap={48} {...CHART_AXIS} />
                  <YAxis width={44} tickCount={4} tickFormatter={formatUsd} {...CHART_AXIS} />
                  <ChartTooltip content={<ChartTooltipContent indicator="line" />} />
                  <Bar dataKey="ios" fill="var(--color-ios)" radius={2} isAnimationActive={false} />
                </BarChart>
              </ChartContainer>
            </DashboardPanelBody>
          </DashboardPanel>
        </div>
      </Exhibit>
      <Exhibit name="Calendar">
        <Calendar
          mode="single"
          selected={day}
          onSelect={setDay}
          defaultMonth={new Date(2026, 2)}
          disabled={{ after: new Date(2026, 2, 28) }}
        />
        <Calendar
          mode="range"
          selected={{ from: new Date(2026, 2, 10), to: new Date(2026, 2, 18) }}
          defaultMonth={new Date(2026, 2)}
          captionLayout="dropdown"
          showWeekNumber
        />
      </Exhibit>
    </>
  );
}

const ANSWER = `# Tidepool lost ground
Downloads fell **12%** after the update of *3 March*.
The fall began in \`US\` and \`CA\`.

1. Put the old subtitle back
2. Answer the open reviews

| Storefront | Before | After |
| --- | --- | --- |
| United States | 410 | 342 |
| Canada | 96 | 88 |

> The crash rate is unchanged.

\`\`\`ts
const change = (after - before) / before; // −0.12
\`\`\`

See [the release notes](https://example.com/notes) or ![the chart](https://example.com/chart.png).`;

const EARLIER = Array.from({ length: 300 }, (_, place) => ({
  id: String(place),
  text: `Remark ${place + 1}. ${'The subtitle brought more searches than the icon. '.repeat(place % 13)}`,
}));

export function ChatExhibits() {
  const [text, setText] = useState('');
  const [sent, setSent] = useState('Why did downloads fall?');
  const [streamed, setStreamed] = useState(ANSWER.length);
  const isStreaming = streamed < ANSWER.length;
  useEffect(() => {
    if (!isStreaming) return;
    const timer = setTimeout(() => setStreamed(streamed + 12), 30);
    return () => clearTimeout(timer);
  }, [isStreaming, streamed]);
  const submit = () => {
    setSent(text);
    setText('');
    setStreamed(0);
  };
  return (
    <>
      <Exhibit name="Message, Markdown, Reasoning, PromptInput" column>
        <div className="mx-auto flex w-full max-w-2xl flex-col gap-4">
          <Message className="justify-end">
            <MessageContent className="bg-muted px-3 py-2">{sent}</MessageContent>
          </Message>
          <Reasoning isStreaming={isStreaming}>
            <ReasoningTrigger>Thoughts</ReasoningTrigger>
            <ReasoningContent markdown className="mt-2">
              The update changed the subtitle. **Rankings** moved a day later.
            </ReasoningContent>
          </Reasoning>
          <Markdown>{ANSWER.slice(0, streamed)}</Markdown>
          <PromptInput
            value={text}
            onValueChange={setText}
            onSubmit={submit}
            isLoading={isStreaming}
          >
            <PromptInputTextarea placeholder="Ask about your apps" aria-label="Question" />
            <PromptInputActions className="justify-between">
              <PromptInputAction tooltip="Attach a file">
                <Button variant="ghost" size="icon-sm" aria-label="Attach a file">
                  <Paperclip aria-hidden />
                </Button>
              </PromptInputAction>
              <PromptInputAction tooltip="Send">
                <Button size="icon-sm" aria-label="Send" onClick={submit}>
                  <ArrowUp aria-hidden />
                </Button>
              </PromptInputAction>
            </PromptInputActions>
          </PromptInput>
          <PromptInput disabled>
            <PromptInputTextarea placeholder="Add an app to ask about it" aria-label="Disabled" />
            <PromptInputActions>
              <PromptInputAction tooltip="Attach a file">
                <Button variant="ghost" size="icon-sm" aria-label="Attach a file, disabled">
                  <Paperclip aria-hidden />
                </Button>
              </PromptInputAction>
            </PromptInputActions>
          </PromptInput>
          <CodeBlock>
            <CodeBlockGroup className="border-b border-border py-1 pr-1 pl-3">
              <span className="font-mono text-label text-muted">setup.sh</span>
              <CopyButton text="npm install" label="command" />
            </CodeBlockGroup>
            <CodeBlockCode language="zsh" code={'npm install # once\nnpm start'} />
          </CodeBlock>
        </div>
      </Exhibit>
      <Exhibit name="ConversationScroller">
        <div className="flex h-100 w-full flex-col rounded-panel border border-border">
          <ConversationScroller
            entries={[
              ...EARLIER,
              { id: 'answer', text: 'Searches rose again. '.repeat(streamed / 12) },
            ]}
            keyOf={({ id }) => id}
            textOf={({ text }) => text}
            state={sent}
            beginning={null}
          >
            {({ text }) => <Markdown>{text}</Markdown>}
          </ConversationScroller>
        </div>
      </Exhibit>
    </>
  );
}

export function SettingsExhibits() {
  const [mode, setMode] = useState<'local' | 'hosted'>('local');
  return (
    <Exhibit name="SettingsPageShell">
      <div className="h-150 w-full overflow-y-auto rounded-panel border border-border">
        <SettingsPageShell
          title="Co-founder"
          description="Where it runs and what it may do."
          defaultTab="runtime"
          headerActions={
            <Button variant="outline" size="sm">
              Reset
            </Button>
          }
          footer={
            <SettingsStickyFooter>
              <span className="text-muted">Unsaved changes</span>
              <Button size="sm">Save</Button>
            </SettingsStickyFooter>
          }
        >
          <SettingsTabsBar aria-label="Settings">
            <TabsTrigger value="runtime">Runtime</TabsTrigger>
            <TabsTrigger value="sources">Data sources</TabsTrigger>
          </SettingsTabsBar>
          <TabsContent value="runtime" className="flex flex-col gap-8">
            <SettingsGroup title="Where it runs" plain>
              <RadioGrid
                value={mode}
                onChange={setMode}
                options={[
                  { value: 'local', title: 'On this computer', blurb: 'Your data stays here.' },
                  { value: 'hosted', title: 'Hosted', blurb: 'Runs while the computer sleeps.' },
                ]}
              />
            </SettingsGroup>
            <SettingsGroup title="Briefings" description="One a day, for every app.">
              <SettingsRow label="Daily briefing" hint="At 8 in the morning">
                <Switch aria-label="Daily briefing" defaultChecked />
              </SettingsRow>
              <SettingsRow label="Send to" hint="Several addresses with commas" stacked>
                <Input aria-label="Send to" placeholder="mara@example.com" />
              </SettingsRow>
              <SettingsFieldStack label="Time zone">
                <Input aria-label="Time zone" defaultValue="Europe/Oslo" />
              </SettingsFieldStack>
            </SettingsGroup>
            <Subsection title="Advanced" description="Rarely needed.">
              <Button variant="outline" size="sm" className="w-fit">
                Open the log
              </Button>
            </Subsection>
          </TabsContent>
          <TabsContent value="sources">
            <SecretRows />
          </TabsContent>
        </SettingsPageShell>
      </div>
      <SecretRows />
    </Exhibit>
  );
}

function SecretRows() {
  const [last, setLast] = useState('');
  const actions = ['Replace key…', 'Sync now'].map((label) => ({
    label,
    onSelect: () => setLast(label),
  }));
  const disconnect = { label: 'Disconnect', onSelect: () => setLast('Disconnect') };
  return (
    <DataSourceSecretsSection title={`Stores ${last}`} className="w-full">
      <DataSourceSecretRow
        logo={<span className="size-6 rounded-control bg-series-1" />}
        name="App Store Connect"
        connected
        syncLabel="Synced 4 minutes ago"
        actions={[...actions, { ...disconnect, destructive: true }]}
        onActivate={() => setLast('Opened')}
      />
      <DataSourceSecretRow
        logo={<span className="size-6 rounded-control bg-series-3" />}
        name="Google Play Console"
        connected
        syncTone="error"
        syncLabel="The key was refused"
        actions={[{ ...disconnect, destructive: true }]}
      />
      <DataSourceSecretRow
        logo={<span className="size-6 rounded-control bg-series-5" />}
        name="Ads"
        connected={false}
        syncTone="error"
        syncLabel="Add a key to see what your campaigns bring in, by keyword and by country"
        actions={actions}
      />
    </DataSourceSecretsSection>
  );
}
