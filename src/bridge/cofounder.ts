/** The co-founder that runs on this machine. */

export type CofounderSchedulerStatus = {
  lastTickAt: string | null;
  /** `at` is the time on the clocks of `timezone`, such as "2026-06-01T08:00". */
  nextBrief: { at: string; timezone: string } | null;
};

export type CofounderRuntimeStatus = {
  mode: 'cloud' | 'local';
  storage: 'embedded' | 'postgres';
  running: boolean;
  starting: boolean;
  error: string | null;
  postgresConfigured: boolean;
  orvantaApiKeyConfigured: boolean;
  dataDir: string;
  migrations: { applied: number; failed: number } | null;
  lastImport: { at: string; rows: number; tables: number } | null;
  lastSeedAt: string | null;
  scheduler: CofounderSchedulerStatus | null;
};

/** An absent member stays as it is; empty text removes a saved secret. */
export type CofounderRuntimeUpdate = {
  mode?: 'cloud' | 'local';
  storage?: 'embedded' | 'postgres';
  postgresUrl?: string;
  orvantaApiKey?: string;
};

export type CofounderSeed = { fullName: string | null; apps: Record<string, unknown>[] };

export type CofounderJobNotice = {
  id: string;
  taskId: string;
  status: 'queued' | 'running' | 'completed' | 'failed';
  error?: string;
};

export type CofounderRequests = {
  getCofounderRuntimeStatus: () => Promise<CofounderRuntimeStatus>;
  cofounderRuntimeUpdate: (update: CofounderRuntimeUpdate) => Promise<CofounderRuntimeStatus>;
  cofounderRuntimeSeed: (input: { accessToken: string; seed: CofounderSeed }) => Promise<void>;
  cofounderRuntimeImport: (accessToken: string) => Promise<{ rows: number; tables: number }>;
};
