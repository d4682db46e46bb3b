/**
 * The background tasks that have a body. The hosted service's task service takes any name, and lets what it
 * doesn't know wait for ever: nothing else is started there.
 */
export const TASKS = [
  'ai-visibility-scan',
  'bootstrap-company-context',
  'cofounder-aso-mission-run',
  'cofounder-brief-scheduler',
  'cofounder-email-digest',
  'cofounder-finish-delivery',
  'cofounder-lost-runs',
  'cofounder-phone-digest',
  'cofounder-routine-run',
  'cofounder-routine-scheduler',
  'cofounder-run-for-app',
  'cofounder-slack-digest',
  'cofounder-telegram-digest',
  'cofounder-upkeep',
  'cofounder-upkeep-scheduler',
  'cofounder-why-agent',
  'cofounder-workflow-run',
  'cofounder-workflow-scheduler',
  'competitor-track-one',
  'discover-app-keywords',
  'discover-google-keywords',
  'onboarding-audit',
  'store-account-sync',
  'store-sync-scheduler',
  'telegram-webhook',
  'ugc-clip-render',
] as const;

export type TaskId = (typeof TASKS)[number];

export const isTask = (id: string): id is TaskId => TASKS.some((task) => task === id);
