import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** A machine that runs all tests at once may be slow, which is no fault. */
const patience = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 45_000 } } };

/** Large files come first. This one is small, but visits all pages: at the end everybody would wait for it. */
const isLong = ({ moduleId }: TestSpecification) => moduleId.endsWith('/accessibility.walk.ts');
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

/** `vitest run --project unit` while working; `npm test` runs all. */
export default defineConfig({
  test: {
    globalSetup: './tests/samples.ts',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        extends: './vite.config.ts',
        // Without this the page's state would be compiled for a server, where nothing reacts.
        resolve: { conditions: ['browser'] },
        test: {
          name: 'unit',
          setupFiles: ['./tests/unit-setup.ts'],
          // Of the PDF engine's file only the address is needed, which Vite gives and Node doesn't know.
          server: { deps: { inline: [/\.wasm/] } },
          include: ['**/*.test.ts'],
          exclude: ['node_modules/**', 'tests/desktop/**', 'build/**'],
          ...patience
        }
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'walks',
          include: ['tests/walks/*.walk.ts', 'tests/desktop/*.test.ts'],
          globalSetup: './tests/page.ts',
          // Each worker loads the service once; what a walk changes lies in a data folder of its own.
          isolate: false,
          ...patience
        }
      }
    ]
  }
});
