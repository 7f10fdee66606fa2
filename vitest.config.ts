import { defineConfig } from 'vitest/config';

/** `vitest run --project unit` while working; `npm test` runs all. */
export default defineConfig({
  test: {
    globalSetup: './tests/samples.ts',
    projects: [
      {
        extends: './vite.config.ts',
        // Without this the page's state would be compiled for a server, where nothing reacts.
        resolve: { conditions: ['browser'] },
        test: {
          name: 'unit',
          setupFiles: ['./tests/unit-setup.ts'],
          include: ['**/*.test.ts'],
          exclude: ['node_modules/**', 'tests/desktop/**', 'build/**'],
          // Signing makes real keys, while the walks keep the machine busy.
          testTimeout: 120_000,
          hookTimeout: 120_000
        }
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'walks',
          include: ['tests/walks/*.walk.ts', 'tests/desktop/*.test.ts'],
          globalSetup: './tests/browser.ts',
          testTimeout: 240_000,
          hookTimeout: 120_000,
          // As patient as the page's own waits.
          expect: { poll: { timeout: 45_000 } }
        }
      }
    ]
  }
});
