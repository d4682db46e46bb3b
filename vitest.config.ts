import { defineConfig } from 'vitest/config';
import SlowestFirst from './scripts/test-order.ts';

/** Each end-to-end test starts an application and a browser. VITEST_MAX_WORKERS takes the place of this. */
const maxWorkers = '75%';

/**
 * Unit tests lie beside their modules; the end-to-end tests drive the whole application. They begin first,
 * and unit tests take the processors that become free.
 */
export default defineConfig({
  test: {
    sequence: { sequencer: SlowestFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'demo/**/*.test.ts', 'scripts/**/*.test.ts'],
          isolate: false,
          maxWorkers,
          setupFiles: ['scripts/test-file.ts'],
          globalSetup: ['scripts/test-databases.ts'],
          testTimeout: 60_000,
          // Other tests may keep every processor busy.
          expect: { poll: { timeout: 10_000 } },
          hookTimeout: 120_000,
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          isolate: false,
          testTimeout: 300_000,
          expect: { poll: { timeout: 90_000 } },
          hookTimeout: 300_000,
          // Whole windows under load: one slow moment of the machine doesn't fail the run. The report marks
          // what needed a second try, and a single file run by hand gets none.
          retry: process.env.npm_lifecycle_event === 'test' ? 1 : 0,
          maxWorkers,
        },
      },
    ],
  },
});
