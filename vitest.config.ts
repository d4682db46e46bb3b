import { defineConfig } from 'vitest/config';
import SlowestFirst from './scripts/test-order.ts';

/** Unit tests lie beside their modules; the end-to-end tests drive the whole application. */
export default defineConfig({
  test: {
    sequence: { sequencer: SlowestFirst },
    projects: [
      {
        test: {
          name: 'unit',
          include: ['src/**/*.test.{ts,tsx}', 'demo/**/*.test.ts', 'scripts/**/*.test.ts'],
          isolate: false,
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
          // Each starts an application and a browser. VITEST_MAX_WORKERS takes the place of this.
          maxWorkers: '75%',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
