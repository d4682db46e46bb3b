/** The briefings that an owner publishes for everybody, without their amounts. */

import { coreRoute } from './route.ts';

export type DiaryEntry = {
  id: string;
  appName: string | null;
  headline: string;
  /** Markdown. */
  briefing: string;
  metricsSummary: {
    asoScore?: number | null;
    grade?: string | null;
    asoScoreDelta?: number | null;
    downloadsDeltaPct?: number | null;
    revenueDeltaPct?: number | null;
    /** Only where the store tells of it. */
    conversionRate?: number;
  };
  publishedAt: string;
};

export const publicDiaryRoutes = {
  /** The newest first. */
  getPublicDiary: coreRoute<
    { slug: string; limit?: number },
    { slug: string; entries: DiaryEntry[] }
  >()('GET', '/cofounder/diary/:slug'),
};
