import { join } from 'node:path';
import { installPackages } from './chromium.mjs';
import { buildPage, install, pinnedNode, root, run } from './setup.mjs';

await install();
installPackages({ chromium: 'chromium' });
await buildPage();
// What is too slow has been printed by then.
await run(pinnedNode, [join(root, 'tests/bench/main.ts')]).catch(() => (process.exitCode = 1));
