/** A member's seat may be limited to some apps: the tools then reach no others. */

import type { ToolSet } from 'ai';
import { asRecord } from '#common/loose-values.ts';
import { appIdsIn } from '#server/auth/named-apps.ts';

const REFUSAL = {
  error:
    'The person who asks has no access to that app. Say so, and answer from the apps that you were told of.',
};

/** Covers every tool that takes an app id. Those that tell of "all" apps keep to the seat's by themselves. */
export function limitToApps(tools: ToolSet, appIds: readonly string[]): ToolSet {
  const limited = Object.entries(tools).map(([name, tool]) => {
    const { execute } = tool;
    if (!execute) return [name, tool];
    const executeWithin: typeof execute = (input, options) => {
      const named = appIdsIn(asRecord(input) ?? {});
      return named.every((id) => id === 'all' || appIds.includes(id))
        ? execute(input, options)
        : REFUSAL;
    };
    return [name, { ...tool, execute: executeWithin }];
  });
  return Object.fromEntries(limited);
}
