/** Every family of chat tools, a group each. What isn't in this list no model is offered. */

import { buildDocumentReadTools, buildDocumentWriteTools } from '../../context/agent-tools.ts';
import { buildExaSearchTools } from '../../context/web-tools.ts';
import type { AskToolContext } from '../ask/types.ts';
import { buildAscReadTools } from '../ask-tools-asc-read.ts';
import { buildReadTools } from '../ask-tools-core-read.ts';
import { buildProposalTools } from '../ask-tools-proposals.ts';
import type { AskToolGroup } from './select-tools.ts';

/** Searching, news, a page to read. */
const WEB_TOPIC =
  /\b(?:web|internet\w*|online|google (?:it|for)|search (?:for|the)|look up|research|news|articles?|blogs?|reddit|forums?|urls?|links?|https?|www|(?:web|this|that|landing) ?(?:site|page)s?|haber\w*|arastir\w*)\b/;

/** The order decides which tools give way when there are too many: the last ones first. */
export function buildAskToolGroups(ctx: AskToolContext): AskToolGroup[] {
  // The library belongs to the whole company, so a member of some apps only reads it.
  const canWriteDocuments = ctx.prefs.agentMode === 'write' && !ctx.appIds;
  return [
    { id: 'core', tools: buildReadTools(ctx) },
    { id: 'asc', tools: buildAscReadTools(ctx) },
    { id: 'web', topic: WEB_TOPIC, tools: buildExaSearchTools() },
    {
      id: 'documents',
      tools: {
        ...buildDocumentReadTools(ctx),
        ...(canWriteDocuments && buildDocumentWriteTools(ctx)),
      },
    },
    { id: 'proposals', tools: buildProposalTools(ctx) },
  ];
}
