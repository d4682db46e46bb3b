/**
 * The way to the SEO projects on the owner's machine, which lie with the main process. The hosted service
 * has no such way: it keeps them in its own tables.
 */

import type { MainProcessQuestions } from '#common/main-process-questions.ts';
import { askMainProcess } from '#node/parent-process.ts';

type AskSeo = MainProcessQuestions['seo'];

export const seoOfMainProcess: AskSeo = (of) => askMainProcess('seo', of);

let source: AskSeo | null = null;

export function setOwnerSeo(next: AskSeo | null): void {
  source = next;
}

export const ownerSeo = (): AskSeo | null => source;
