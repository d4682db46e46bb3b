/**
 * Every page of the co-founder's area. Its navigation offers exactly what stands here, in this order: a
 * new page is one entry.
 */

import {
  Activity,
  Bot,
  BrainCircuit,
  CircleQuestionMark,
  FileText,
  History,
  Inbox,
  Library,
  MessagesSquare,
  Plug,
  Rocket,
  Settings2,
  SquareKanban,
  Workflow,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { Icon } from '#renderer/ui/icon.ts';
import { ActionsPage } from './actions/actions-board.tsx';
import { AgentStudioView } from './agents/agent-pages/agent-studio.tsx';
import { AgentsHomeView } from './agents/agent-pages/agents-home.tsx';
import { ReportDetailPage } from './briefings/briefing-detail.tsx';
import { ReportsPage } from './briefings/briefings-list.tsx';
import { DecisionsPage } from './decisions/decision-log-page.tsx';
import { WhyPage } from './decisions/why-page.tsx';
import { CofounderIntegrationsPage } from './integrations/overview/integrations-page.tsx';
import { IntegrationDetailPage } from './integrations/provider-detail.tsx';
import { LibraryPage } from './library/documents/library-page.tsx';
import { MissionsPage } from './missions/missions-page.tsx';
import type { CofounderNav, CofounderSection } from './navigation.tsx';
import { ChatPage } from './overview/chat-page.tsx';
import { CofounderOverviewPage } from './overview/overview-page.tsx';
import { CofounderSettingsPage } from './settings/page/settings-page.tsx';
import { SignalsPage } from './signals/signals-page.tsx';
import { VaultPage } from './vault/graph/vault-page.tsx';
import { WorkflowsPage } from './workflows/editor-screen.tsx';

export type SectionEntry = {
  section: CofounderSection;
  label: string;
  /** What owners call what is there: the window's search finds it by these words, too. */
  search: string;
  icon: Icon;
  badge?: 'beta';
  page: (nav: CofounderNav) => ReactNode;
  /** The page of one of its records, which is opened from there. */
  detail?: { section: CofounderSection; page: (nav: CofounderNav) => ReactNode };
};

export const SECTIONS: readonly SectionEntry[] = [
  {
    section: 'overview',
    label: 'Overview',
    search: 'waiting approvals',
    icon: Inbox,
    page: () => <CofounderOverviewPage />,
  },
  {
    section: 'chat',
    label: 'Chat',
    search: 'ask question',
    icon: MessagesSquare,
    page: ({ search }) => <ChatPage link={search} />,
  },
  {
    section: 'reports',
    label: 'Reports',
    search: 'briefings morning daily',
    icon: FileText,
    page: () => <ReportsPage />,
    detail: {
      section: 'report-detail',
      page: ({ reportId = '' }) => <ReportDetailPage key={reportId} reportId={reportId} />,
    },
  },
  {
    section: 'actions',
    label: 'Actions',
    search: 'approve approvals pending proposals changes tasks',
    icon: SquareKanban,
    page: ({ search }) => <ActionsPage appId={search?.app} />,
  },
  {
    section: 'missions',
    label: 'Missions',
    search: 'experiments countries languages',
    icon: Rocket,
    page: () => <MissionsPage />,
  },
  {
    section: 'decisions',
    label: 'Decisions',
    search: 'history approved declined undo',
    icon: History,
    page: () => <DecisionsPage />,
  },
  {
    section: 'why',
    label: 'Why',
    search: 'cause drop fell rose',
    icon: CircleQuestionMark,
    page: () => <WhyPage />,
  },
  {
    section: 'signals',
    label: 'Signals',
    search: 'events alerts webhooks',
    icon: Activity,
    page: () => <SignalsPage />,
  },
  {
    section: 'library',
    label: 'Library',
    search: 'documents files sources',
    icon: Library,
    page: ({ search }) => <LibraryPage link={search} />,
  },
  {
    section: 'vault',
    label: 'Vault',
    search: 'memory facts knowledge rules',
    icon: BrainCircuit,
    page: () => <VaultPage />,
  },
  {
    section: 'agents',
    label: 'Agents',
    search: 'specialists',
    icon: Bot,
    badge: 'beta',
    page: () => <AgentsHomeView />,
    detail: {
      section: 'agent-detail',
      page: ({ agentId = 'aso' }) => <AgentStudioView key={agentId} agentId={agentId} />,
    },
  },
  {
    section: 'workflows',
    label: 'Workflows',
    search: 'automations playbooks',
    icon: Workflow,
    badge: 'beta',
    page: () => <WorkflowsPage />,
  },
  {
    section: 'integrations',
    label: 'Integrations',
    search: 'slack linear github notion telegram email mail inbox notifications disconnect',
    icon: Plug,
    page: () => <CofounderIntegrationsPage />,
    detail: {
      section: 'integration-detail',
      page: ({ provider = '' }) => <IntegrationDetailPage provider={provider} />,
    },
  },
  {
    section: 'settings',
    label: 'Settings',
    search: 'preferences instructions',
    icon: Settings2,
    page: ({ search }) => <CofounderSettingsPage initialTab={search?.tab} />,
  },
];
