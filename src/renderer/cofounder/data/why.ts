import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { type RcaReportEntry, WHY_TASK, whyRoutes } from '#common/api/why.ts';
import type { CofounderJobNotice } from '#common/cofounder-messages.ts';
import { HOUR_MS, timeDaysAgo } from '#common/times.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { wait } from '#renderer/ui/wait.ts';

const REPORTS = 20;
const NOTICE_MS = 500;
const POLL_MS = 5000;

/** In the cloud an analysis starts at once; on this machine it may wait for several briefings. */
const HOSTED_WAIT_MS = 3 * 60_000;
const LOCAL_WAIT_MS = HOUR_MS;

export const useRcaReports = (appId: string | null) =>
  useApiQuery(whyRoutes.listRcaReports, appId === null ? null : { appId, limit: REPORTS });

export const useRcaReport = (id: string) => useApiQuery(whyRoutes.getRcaReport, { id });

export type Analysis = { appId: string; metricPath: string; days: number; question: string };

/**
 * Brings the id of the report that answers, or null when none came in time. `isQueued` while other work
 * of the co-founder on this machine comes first.
 */
export function useWhyAnalysis(
  onReport: (id: string | null) => void,
  /** Also after the page was left. */
  onAnswered: (analysis: Analysis) => void,
) {
  const queryClient = useQueryClient();
  const [isQueued, setIsQueued] = useState(false);
  const mutation = useMutation({
    mutationFn: (analysis: Analysis) => analyse(analysis, setIsQueued),
    onSuccess: (_id, analysis) => onAnswered(analysis),
    onSettled: () => reload(queryClient, whyRoutes),
  });
  return {
    ...mutation,
    isQueued,
    // A page that was left hears nothing of it.
    run: (analysis: Analysis) => mutation.mutate(analysis, { onSuccess: onReport }),
  };
}

async function analyse(
  { appId, metricPath, days, question }: Analysis,
  onQueued: (isQueued: boolean) => void,
): Promise<string | null> {
  const list = async () => {
    const { reports } = await callApi(whyRoutes.listRcaReports, { appId, limit: REPORTS });
    return reports;
  };
  const userQuestion = question.trim() || undefined;
  const isAnswer = (report: RcaReportEntry) =>
    report.metric_path === metricPath && (report.user_question ?? undefined) === userQuestion;
  const known = new Set((await list()).map(({ id }) => id));
  const notices = new Map<string, CofounderJobNotice>();
  const stopListening = desktop().onCofounderLocalJob((notice) => {
    if (notice.taskId === WHY_TASK) notices.set(notice.id, notice);
  });
  try {
    const now = Date.now();
    const timeRange = {
      from: timeDaysAgo(days, now),
      to: new Date(now).toISOString(),
    };
    const { triggerRunId } = await callApi(whyRoutes.triggerWhyAgent, {
      appId,
      metricPath,
      timeRange,
      userQuestion,
    });
    let polledAt = Date.now();
    for (;;) {
      await wait(NOTICE_MS);
      const notice = notices.get(triggerRunId);
      onQueued(notice?.status === 'queued');
      if (notice?.status === 'failed') throw new Error(notice.error ?? 'The analysis failed.');
      // It may have been answered by an earlier report.
      if (notice?.status === 'completed') return (await list()).find(isAnswer)?.id ?? null;
      if (Date.now() - polledAt >= POLL_MS) {
        polledAt = Date.now();
        const arrived = (await list()).find((report) => !known.has(report.id) && isAnswer(report));
        if (arrived) return arrived.id;
      }
      if (Date.now() - now > (notice ? LOCAL_WAIT_MS : HOSTED_WAIT_MS)) return null;
    }
  } finally {
    stopListening();
    onQueued(false);
  }
}
