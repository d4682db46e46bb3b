/**
 * The way to an owner's in-app analytics on the owner's machine, where the main process knows whether
 * they lie on a server of the owner's own or at the hosted service. The hosted service has no such way:
 * it asks the analytics service itself.
 */

import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { askMainProcess } from '#node/parent-process.ts';

type OwnerAnalytics = Pick<MainProcessQuestions, 'hasAnalytics' | 'analytics'>;

export const analyticsOfMainProcess: OwnerAnalytics = {
  hasAnalytics: (of) => askMainProcess('hasAnalytics', of),
  analytics: (of) => askMainProcess('analytics', of),
};

let source: OwnerAnalytics | null = null;

export function setOwnerAnalytics(next: OwnerAnalytics | null): void {
  source = next;
}

export const ownerAnalytics = (): OwnerAnalytics | null => source;
