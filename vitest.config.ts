import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** A machine that runs all tests at once may be slow, which is no fault. */
const patience = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 45_000 } } };

/**
 * Walks take longest, and then the service's tests; within each, large files come first. One walk is small, but visits
 * all pages: at the end everybody would wait for it.
 */
const order = ['walks', 'service', 'units'];
const place = ({ moduleId, project }: TestSpecification) =>
  moduleId.endsWith('/accessibility.walk.ts') ? -1 : order.indexOf(project.name);
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}

const unit = {
  extends: './vite.config.ts',
  // Without this the page's state would be compiled for a server, where nothing reacts.
  resolve: { conditions: ['browser'] }
};
const unitTests = {
  setupFiles: ['./tests/unit-setup.ts'],
  // Of the PDF engine's file only the address is needed, which Vite gives and Node doesn't know.
  server: { deps: { inline: [/\.wasm/] } },
  ...patience
};

/** `vitest run <path>` while working; `npm test` runs all. */
export default defineConfig({
  test: {
    globalSetup: './tests/samples.ts',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        ...unit,
        test: {
          ...unitTests,
          name: 'units',
          include: ['**/*.test.ts'],
          exclude: ['node_modules/**', 'service/**', 'tests/desktop/**', 'build/**']
        }
      },
      {
        ...unit,
        test: {
          ...unitTests,
          name: 'service',
          include: ['service/**/*.test.ts'],
          // Each worker loads the service once; what a test changes lies in a data folder of its own.
          isolate: false
        }
      },
      {
        extends: './vite.config.ts',
        test: {
          name: 'walks',
          include: ['tests/walks/*.walk.ts', 'tests/desktop/*.test.ts'],
          globalSetup: './tests/page.ts',
          isolate: false,
          ...patience
        }
      }
    ]
  }
});
