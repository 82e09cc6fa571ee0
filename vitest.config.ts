import { defineConfig } from 'vitest/config';

/** `npm test` starts this server. */
const databaseServer = process.env.TARVEXBRD_TEST_DATABASE_URL;

/** The tests of the cloud once more, on a Postgres server with its concurrent connections. */
const onDatabaseServer = {
  test: {
    name: 'database server',
    include: ['cloud/**/*.test.ts', 'tests/twoComputers.test.ts'],
    exclude: ['cloud/hosted/database/**'],
    env: { TARVEXBRD_DATABASE_URL: databaseServer },
    globalSetup: ['tests/support/globalSetup.ts'],
    setupFiles: ['tests/support/waitForTimeout.ts'],
    sequence: { groupOrder: 0 },
    expect: { poll: { timeout: 120_000 } },
    testTimeout: 600_000,
    hookTimeout: 600_000,
  },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{src,server,cloud,scripts}/**/*.test.{ts,tsx}'],
          environment: 'node',
          setupFiles: ['tests/support/waitForTimeout.ts'],
          sequence: { groupOrder: 0 },
          expect: { poll: { timeout: 60_000 } },
          testTimeout: 180_000,
          hookTimeout: 180_000,
        },
      },
      {
        test: {
          name: 'program',
          include: ['tests/**/*.test.ts'],
          globalSetup: ['tests/support/globalSetup.ts'],
          setupFiles: ['tests/support/waitForTimeout.ts'],
          maxWorkers: 4,
          // After the others: every one of them runs a whole program, a browser and a cloud.
          sequence: { groupOrder: 1 },
          expect: { poll: { timeout: 120_000 } },
          testTimeout: 600_000,
          hookTimeout: 600_000,
        },
      },
      ...(databaseServer ? [onDatabaseServer] : []),
    ],
  },
});
