import { join } from 'node:path';
import { installPackages } from './chromium.mjs';
import { buildPage, install, pinnedNode, root, run } from './setup.mjs';

await install();
installPackages({ chromium: 'chromium' });
await buildPage();
await run(pinnedNode, [join(root, 'tests/bench/main.ts')]);
