/** One line an event: scope, message, then the metadata as JSON. */

const LEVEL_RANK = { debug: 10, info: 20, warn: 30, error: 40 } as const;

type LogLevel = keyof typeof LEVEL_RANK;
export type Logger = Record<LogLevel, (message: string, metadata?: unknown) => void>;

export function createLogger(scope: string): Logger {
  const write = (level: LogLevel, message: string, metadata: unknown[]) => {
    const active = activeLevel();
    if (LEVEL_RANK[level] < LEVEL_RANK[active]) return;
    const suffix = metadata.length > 0 ? ` ${render(normalise(metadata[0], active))}` : '';
    const output = LEVEL_RANK[level] >= LEVEL_RANK.warn ? process.stderr : process.stdout;
    output.write(`[${scope}] ${message}${suffix}\n`);
  };
  return {
    debug: (message, ...metadata) => write('debug', message, metadata),
    info: (message, ...metadata) => write('info', message, metadata),
    warn: (message, ...metadata) => write('warn', message, metadata),
    error: (message, ...metadata) => write('error', message, metadata),
  };
}

/** Read at every line, so that a test or a running process can change it. */
function activeLevel(): LogLevel {
  const wanted = (process.env.LOG_LEVEL ?? '').trim().toLowerCase();
  return Object.hasOwn(LEVEL_RANK, wanted) ? (wanted as LogLevel) : 'info';
}

function normalise(metadata: unknown, active: LogLevel): Record<string, unknown> {
  if (metadata instanceof Error) return errorRecord(metadata, active);
  if (typeof metadata !== 'object' || metadata === null || Array.isArray(metadata)) {
    return { value: metadata };
  }
  return Object.fromEntries(
    Object.entries(metadata).map(([key, value]) => [
      key,
      value instanceof Error ? errorRecord(value, active) : value,
    ]),
  );
}

function errorRecord(error: Error, active: LogLevel): Record<string, unknown> {
  const text = error.message || error.name || String(error);
  return {
    error: text,
    ...(error.cause instanceof Error && { cause: error.cause.message }),
    ...(active === 'debug' && error.stack && { stack: error.stack }),
  };
}

function render(metadata: Record<string, unknown>): string {
  try {
    return JSON.stringify(metadata) ?? String(metadata);
  } catch {
    // A cycle or a big integer: the plain text form still says something.
    return String(metadata);
  }
}
