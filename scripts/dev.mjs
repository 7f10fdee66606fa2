import { spawn } from 'node:child_process';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { install, pinnedNode, root, toolEnvironment } from './setup.mjs';

await install();

// The service restarts when its code changes, the page takes changes over while it is open.
const servicePort = process.env.PORT ?? '4810';
// Mailed links lead to the page, so the service must know where it will be.
const pagePort = await findFreePort(5173);
const env = toolEnvironment({
  PORT: servicePort,
  VELMORA_SERVICE_PORT: servicePort,
  VELMORA_PAGE: String(pagePort),
  VELMORA_TEST: '1'
});
/** All that the service loads. */
const followed = ['service', 'contract', 'domain', 'documents', 'pdf-templates', 'interface/messages'];
const programs = [
  [...followed.map((folder) => `--watch-path=${folder}`), '--watch-preserve-output', 'service/main.ts'],
  [join(root, 'node_modules/vite/bin/vite.js'), 'dev', '--port', String(pagePort), '--strictPort']
].map((args) => spawn(pinnedNode, args, { cwd: root, env, stdio: 'inherit' }));

const stop = () => programs.forEach((program) => program.kill());
for (const program of programs) program.once('exit', stop);
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, stop);

function findFreePort(port) {
  return new Promise((resolve) => {
    const server = createServer();
    server.once('error', () => resolve(findFreePort(port + 1)));
    server.listen(port, 'localhost', () => server.close(() => resolve(port)));
  });
}
