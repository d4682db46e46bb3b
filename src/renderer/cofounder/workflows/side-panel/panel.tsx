import { PanelBottom, PanelBottomClose, Play, RotateCcw, Square } from 'lucide-react';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { WorkflowChat } from '../chat-and-deploy/chat.tsx';
import { WorkflowDeployButton } from '../chat-and-deploy/deploy.tsx';
import { type PanelTab, useWorkflowStore } from '../store.ts';
import { WorkflowEditor } from './block-editor.tsx';
import { WorkflowToolbar } from './palette.tsx';

export function WorkflowPanel() {
  const tab = useWorkflowStore((state) => state.panelTab);
  const isRunning = useWorkflowStore((state) => state.isRunning);
  const isLogOpen = useWorkflowStore((state) => state.terminalOpen);
  const { setPanelTab, setTerminalOpen, run, stop } = useWorkflowStore.getState();
  return (
    <aside aria-label="Workflow settings" data-side="right" className="ui-pane">
      <header className="flex h-11 shrink-0 items-center gap-1 px-3">
        <IconButton
          variant="secondary"
          size="icon-sm"
          icon={isLogOpen ? PanelBottomClose : PanelBottom}
          label={isLogOpen ? 'Hide logs' : 'Show logs'}
          onClick={() => setTerminalOpen(!isLogOpen)}
        />
        <IconButton
          variant="secondary"
          size="icon-sm"
          icon={RotateCcw}
          label="Reset layout"
          onClick={() => setTerminalOpen(true)}
        />
        <span className="ml-auto" />
        <WorkflowDeployButton />
        <Button size="sm" onClick={() => (isRunning ? stop() : void run())}>
          {isRunning ? <Square aria-hidden /> : <Play aria-hidden />}
          {isRunning ? 'Stop' : 'Run'}
        </Button>
      </header>
      <Tabs
        value={tab}
        onValueChange={(next) => setPanelTab((next || 'editor') as PanelTab)}
        className="min-h-0 flex-1 gap-0"
      >
        <TabsList variant="line" className="shrink-0 px-4">
          <TabsTrigger value="chat">Chat</TabsTrigger>
          <TabsTrigger value="toolbar">Toolbar</TabsTrigger>
          <TabsTrigger value="editor">Editor</TabsTrigger>
        </TabsList>
        {/* A wish leads to the editor at once: its answer must still be there afterwards. */}
        <TabsContent
          value="chat"
          forceMount
          className="min-h-0 flex-1 data-[state=inactive]:hidden"
        >
          <WorkflowChat />
        </TabsContent>
        <TabsContent value="toolbar" className="min-h-0 flex-1 overflow-y-auto p-4">
          <WorkflowToolbar />
        </TabsContent>
        <TabsContent value="editor" className="min-h-0 flex-1 overflow-y-auto p-4">
          <WorkflowEditor />
        </TabsContent>
      </Tabs>
    </aside>
  );
}
