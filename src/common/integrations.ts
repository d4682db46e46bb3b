/**
 * What the owner can connect the co-founder with, in the order of its page. A new one is one entry here;
 * how its key is tried out stands in `src/cofounder/actions/connection-tests.ts`.
 */

export type IntegrationCategory = 'essentials' | 'data-sources' | 'coding-agents';

export type IntegrationField = {
  key: string;
  label: string;
  placeholder?: string;
  help?: string;
};

export type ConnectField = IntegrationField & {
  /** Credentials are kept sealed, and never shown again. */
  kind: 'credential' | 'config';
  isSecret?: true;
  isRequired?: true;
};

export type Integration = {
  /** Its name is `providerLabel` of it. */
  id: string;
  /** One sentence. */
  blurb: string;
  category: IntegrationCategory;
  /** Over the form that connects it. */
  intro: string;
  connectFields: readonly ConnectField[];
  /** A chat is paired with a one-time link after that. */
  isPaired?: true;
  /** What can be changed later without connecting it anew. */
  configFields?: readonly IntegrationField[];
  features: readonly string[];
  docsUrl?: string;
};

const SLACK_CHANNEL = {
  key: 'defaultChannel',
  label: 'Channel',
  placeholder: '#launches',
  help: 'Where messages go. Invite your Slack app to it.',
};
const LINEAR_TEAM = {
  key: 'teamId',
  label: 'Team',
  placeholder: 'ENG',
  help: 'The letters before the numbers of its issues.',
};
const EMAIL_SENDER = {
  key: 'fromAddress',
  label: 'Sender',
  placeholder: 'cofounder@yourdomain.com',
  help: 'An address of a domain that Resend has verified. Without one, mails reach only the address of your Resend account.',
};

const CURSOR_SETTINGS = [
  {
    key: 'defaultBranch',
    label: 'Branch',
    placeholder: 'main',
    help: 'Where the agent starts from.',
  },
  {
    key: 'model',
    label: 'Model (optional)',
    help: 'By its id. Without one, Cursor takes the default of your account.',
  },
];
const gatewayAddress = (port: number) => ({
  key: 'baseUrl',
  label: 'Gateway URL',
  placeholder: 'https://agent.example.com',
  help: `An https address that the internet reaches, such as that of a tunnel to port ${port}.`,
});
const HERMES_SETTINGS = [
  gatewayAddress(8642),
  {
    key: 'deliver',
    label: 'Summary to (optional)',
    placeholder: 'telegram',
    help: 'Where the agent tells you what it has done.',
  },
];
const OPENCLAW_SETTINGS = [
  gatewayAddress(18789),
  {
    key: 'hooksPath',
    label: 'Hooks path (optional)',
    placeholder: '/hooks',
    help: 'As hooks.path in your configuration.',
  },
  { key: 'agentId', label: 'Agent (optional)', placeholder: 'main' },
  {
    key: 'deliver',
    label: 'Channel (optional)',
    placeholder: 'telegram',
    help: 'Where the agent answers.',
  },
  {
    key: 'to',
    label: 'Recipient (optional)',
    help: 'Who gets the answer there, such as a chat id.',
  },
];

export const INTEGRATIONS: readonly Integration[] = [
  {
    id: 'email',
    blurb: 'Briefings in your inbox.',
    category: 'essentials',
    intro: 'Paste an API key of your Resend account. A first mail to you shows that it works.',
    connectFields: [
      {
        key: 'apiKey',
        label: 'API key',
        placeholder: 're_…',
        help: 'Made under API Keys in Resend. Sending access is enough.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
      { ...EMAIL_SENDER, kind: 'config' },
    ],
    configFields: [EMAIL_SENDER],
    features: ['Sends you each briefing', 'Tells you when a store sync needs you'],
    docsUrl: 'https://resend.com/docs/dashboard/api-keys/introduction',
  },
  {
    id: 'telegram',
    blurb: 'Briefings and approvals on your phone.',
    category: 'essentials',
    intro: 'Make a bot of your own with @BotFather in Telegram, and paste its token.',
    connectFields: [
      {
        key: 'botToken',
        label: 'Bot token',
        placeholder: '123456789:AA…',
        help: 'In the message with which @BotFather confirms the new bot.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    isPaired: true,
    features: ['Brings you each briefing', 'Answers your questions', 'Asks you before it acts'],
    docsUrl: 'https://core.telegram.org/bots/features#botfather',
  },
  {
    id: 'slack',
    blurb: 'Briefings in a channel of your choice.',
    category: 'essentials',
    intro:
      'Paste the bot token of a Slack app in your workspace. A first message in the channel shows that it works.',
    connectFields: [
      {
        key: 'botToken',
        label: 'Bot token',
        placeholder: 'xoxb-…',
        help: 'Under OAuth & Permissions of your Slack app. It needs the scope chat:write.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
      { ...SLACK_CHANNEL, kind: 'config', isRequired: true },
    ],
    configFields: [SLACK_CHANNEL],
    features: ['Posts each briefing in a few lines', 'Shows what waits for you'],
    docsUrl: 'https://docs.slack.dev/quickstart',
  },
  {
    id: 'linear',
    blurb: 'Issues for what your apps need next.',
    category: 'data-sources',
    intro: 'Paste a personal API key of your Linear workspace.',
    connectFields: [
      {
        key: 'apiKey',
        label: 'API key',
        placeholder: 'lin_api_…',
        help: 'Made under Settings → Security & access in Linear.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
      { ...LINEAR_TEAM, kind: 'config', isRequired: true },
    ],
    configFields: [LINEAR_TEAM],
    features: [
      'Files the issues that you approve',
      'Finds, changes and comments on issues when you ask for it',
    ],
    docsUrl: 'https://linear.app/docs/api-and-webhooks',
  },
  {
    id: 'github',
    blurb: 'Issues in the repositories of your apps.',
    category: 'data-sources',
    intro: 'Paste a personal access token that may read and write issues.',
    connectFields: [
      {
        key: 'token',
        label: 'Access token',
        placeholder: 'github_pat_…',
        help: 'Made under Settings → Developer settings in GitHub. It needs your repositories, with Issues set to read and write, and Contents to read for coding agents.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    features: ['Opens the issues that you approve', 'Tells coding agents where each app is'],
    docsUrl:
      'https://docs.github.com/en/authentication/keeping-your-account-and-data-secure/managing-your-personal-access-tokens',
  },
  {
    id: 'notion',
    blurb: 'Pages in a database of your choice.',
    category: 'data-sources',
    intro: 'Paste the secret of an internal integration, and share a database with it.',
    connectFields: [
      {
        key: 'token',
        label: 'Integration secret',
        placeholder: 'ntn_…',
        help: 'Made under Settings → Integrations in Notion.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    features: ['Keeps each briefing as a page', 'Writes the pages that you approve'],
    docsUrl: 'https://developers.notion.com/docs/create-a-notion-integration',
  },
  {
    id: 'webhook',
    blurb: 'Events for a web endpoint of your own.',
    category: 'data-sources',
    intro: 'Enter your HTTPS endpoint. We POST the briefing JSON after each co-founder run.',
    connectFields: [
      {
        key: 'url',
        label: 'Webhook URL',
        placeholder: 'https://hooks.example.com/cofounder',
        kind: 'credential',
        isRequired: true,
      },
      {
        key: 'secret',
        label: 'Shared secret (optional)',
        placeholder: 'sent as X-Cofounder-Secret',
        kind: 'credential',
      },
    ],
    features: ['Tells your endpoint of each briefing', 'Sends the events that you approve'],
  },
  {
    id: 'cursor',
    blurb: 'Cloud agents that open pull requests.',
    category: 'coding-agents',
    intro:
      'Paste an API key of your Cursor account. Connect GitHub too: there you pick the repository of each app.',
    connectFields: [
      {
        key: 'apiKey',
        label: 'API key',
        placeholder: 'crsr_…',
        help: 'Made under Integrations in the Cursor dashboard.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    configFields: CURSOR_SETTINGS,
    features: [
      'Builds what you approve, in the repository of the app',
      'Opens a pull request, and merges nothing',
    ],
    docsUrl: 'https://cursor.com/docs/cloud-agent/api/endpoints',
  },
  {
    id: 'hermes',
    blurb: 'Your own Hermes agent builds it.',
    category: 'coding-agents',
    intro: 'Enter the address of your Hermes gateway, and the key of its API server.',
    connectFields: [
      { ...gatewayAddress(8642), kind: 'config', isRequired: true },
      {
        key: 'apiKey',
        label: 'API key',
        help: 'API_SERVER_KEY in the settings of your gateway.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    configFields: HERMES_SETTINGS,
    features: ['Builds what you approve', 'Shows here how far it is, and what it delivered'],
    docsUrl: 'https://hermes-agent.nousresearch.com/docs/user-guide/features/api-server',
  },
  {
    id: 'openclaw',
    blurb: 'Your own OpenClaw agent builds it.',
    category: 'coding-agents',
    intro: 'Enter the address of your OpenClaw gateway, and the token of its hooks.',
    connectFields: [
      { ...gatewayAddress(18789), kind: 'config', isRequired: true },
      {
        key: 'token',
        label: 'Hook token',
        help: 'hooks.token in your configuration. It is not the token of the gateway.',
        kind: 'credential',
        isSecret: true,
        isRequired: true,
      },
    ],
    configFields: OPENCLAW_SETTINGS,
    features: ['Builds what you approve', 'Answers in the channel of your choice'],
    docsUrl: 'https://docs.openclaw.ai/automation/cron-jobs/webhooks',
  },
];

export const getProvider = (id: string): Integration | undefined =>
  INTEGRATIONS.find((integration) => integration.id === id);

export const providersByCategory = (category: IntegrationCategory): Integration[] =>
  INTEGRATIONS.filter((integration) => integration.category === category);
