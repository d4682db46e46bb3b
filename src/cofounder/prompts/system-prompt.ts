/** What a model is told before it writes a briefing. */

import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { formatExcludedTopicsDirective } from '../preferences/brief-topics.ts';
import { BASE_INSTRUCTIONS } from './base-instructions.ts';
import { buildEnabledIntegrationsNote } from './integrations-note.ts';
import { buildMemoryContext, type PromptFact } from './memory-context.ts';
import {
  CADENCE_DIRECTIVES,
  type Cadence,
  LANGUAGE_DIRECTIVES,
  LENGTH_DIRECTIVES,
  personalityOf,
  personaSections,
} from './presets.ts';

export type StaleAction = {
  priority: string;
  /** How many days it has waited. */
  staleDays: number;
};

/** A managed text may stand in for `baseInstructions`; the owner's exclusions come last and win. */
export function buildSystemPrompt(
  prefs: CofounderPreferences,
  memoryFacts: readonly PromptFact[],
  ownerName?: string | null,
  staleActions?: readonly StaleAction[] | null,
  cadence: Cadence = 'daily',
  platform: StorePlatform = 'apple',
  isCrossPlatform = false,
  baseInstructions: string = BASE_INSTRUCTIONS,
): string {
  return [
    personaSections(prefs),
    baseInstructions,
    `\n\n${CADENCE_DIRECTIVES[cadence]}`,
    `\n\n## Personality (briefing voice)\n${personalityOf(prefs)}`,
    `\n\n## Briefing language\n${LANGUAGE_DIRECTIVES[resolveLanguage(prefs, memoryFacts)]}`,
    lengthSection(prefs),
    agentModeSection(prefs, platform),
    buildAutopilotNote(prefs.autopilotLevel),
    storeSection(platform, isCrossPlatform),
    buildEnabledIntegrationsNote(prefs, memoryFacts, platform),
    ownerName
      ? `\n\n## Owner\nFirst name: ${ownerName}. Use their first name in the greeting.`
      : '',
    buildMemoryContext(memoryFacts),
    staleActionsSection(staleActions ?? []),
    formatExcludedTopicsDirective(prefs.briefingExcludeTopics),
  ].join('');
}

/** The chosen language, or the one of the owner's locale where it is offered. */
export function resolveLanguage(
  { briefingLanguage }: Pick<CofounderPreferences, 'briefingLanguage'>,
  memoryFacts: readonly PromptFact[],
): Exclude<CofounderPreferences['briefingLanguage'], 'auto'> {
  if (briefingLanguage !== 'auto') return briefingLanguage;
  const locale = memoryFacts.find(({ key }) => key === 'owner_locale')?.value ?? '';
  const language = locale.toLowerCase().split(/[-_]/, 1)[0] ?? '';
  return isOffered(language) ? language : 'en';
}

function isOffered(
  language: string,
): language is Exclude<CofounderPreferences['briefingLanguage'], 'auto'> {
  return language !== 'auto' && Object.hasOwn(LANGUAGE_DIRECTIVES, language);
}

function lengthSection({ briefingLength }: Pick<CofounderPreferences, 'briefingLength'>): string {
  const directive = LENGTH_DIRECTIVES[briefingLength];
  return directive ? `\n\n## Briefing length\n${directive}` : '';
}

function agentModeSection(
  { agentMode }: Pick<CofounderPreferences, 'agentMode'>,
  platform: StorePlatform,
): string {
  if (agentMode === 'read') {
    return `

## Agent mode: READ (approval required)
Propose external actions exactly as in write mode, for any enabled integration. Nothing runs until the owner approves it in the actions queue: never describe an action as applied or done, only as proposed and awaiting approval.`;
  }
  if (platform === 'google') {
    return `

## Agent mode: WRITE ENABLED (Google Play)
- You may propose Slack summaries, Linear and GitHub issues, engineering delegations, webhook posts and Google Play metadata updates.
- Never propose \`asc_metadata_update\`, \`asc_review_reply\` or \`asc_version_create\`: they exist for App Store Connect only.
- A \`google_play_metadata_update\` always waits for approval.
- Google Play takes 30 characters for the title, 80 for the short description and 4000 for the full description. Give the count of each text.
- Google Play indexes all three texts. Every word of the search terms for which the app already ranks in the top 20 stays in the new text.`;
  }
  return `

## Agent mode: WRITE ENABLED
You may propose any type of action, including changes of the store metadata, issues and \`engineering_delegate\`. Propose a write action only on clear evidence for that very change.`;
}

const APPROVED_AHEAD = 'action types that the owner approved in advance';
const TEAM_TOOLS = 'Linear and GitHub issues, webhook posts and Notion pages';
const LISTING = 'App Store metadata updates and new App Store versions';

/** What runs without the owner at each level, provided that the agent may write at all. */
function buildAutopilotNote(level: number): string {
  const heading = `\n\n## Autopilot: level ${level}\n`;
  if (level <= 0) return `${heading}Every action waits for the owner's approval.`;
  const allowed = [
    APPROVED_AHEAD,
    ...(level >= 2 ? [TEAM_TOOLS] : []),
    ...(level >= 3 ? [LISTING] : []),
  ];
  return `${heading}In write mode these run without further approval: ${allowed.join('; ')}. Everything else waits for the owner. Experiments, campaigns and anything that changes ad spend always wait.`;
}

function storeSection(platform: StorePlatform, isCrossPlatform: boolean): string {
  if (isCrossPlatform) {
    return `

## Cross-platform product briefing
This is one product in several stores. The data has a section for the primary platform and one for the sibling listing. Write one unified briefing, not two reports. Use "## iOS" and "## Android" subsections in \`briefingMarkdown\` only for a metric or an action of one store. Advice on growth considers the whole product.`;
  }
  if (platform === 'google') {
    return `

## Store platform
This is a Google Play (Android) app. Use Play Store terms only, never App Store Connect, ASC or iOS. Its metrics come from the Play Console: installs, store listing visitors, vitals. Propose no action that exists on iOS only.`;
  }
  return '';
}

function staleActionsSection(staleActions: readonly StaleAction[]): string {
  const critical = staleActions.filter(({ priority }) => priority === 'critical');
  const [oldest] = critical;
  const others = staleActions.length - critical.length;
  const parts = [
    oldest &&
      `${critical.length} CRITICAL action(s) have been pending for ${oldest.staleDays}+ days`,
    others > 0 && `${others} other action(s) are also overdue`,
  ].filter(Boolean);
  if (parts.length === 0) return '';
  return `

## Stale actions alert
The owner has ${parts.join(' and ')}. Mention them under "⏰ Still waiting on you" by the rule for long-pending actions: fresh ones in a line each with the reason, older ones in one combined line, and no harsher tone as days pass.`;
}
