import { fork, spawn } from 'node:child_process';
import { join } from 'node:path';
import { buildPage, install, pinnedNode, root, toolEnvironment } from './setup.mjs';

await install();
await buildPage();

const service = fork(join(root, 'service/main.ts'), {
  execPath: pinnedNode,
  cwd: root,
  env: toolEnvironment()
});
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => service.kill(signal));
service.once('exit', (code) => process.exit(code ?? 0));
service.once('message', ({ address, outbox, hasSamples }) => {
  console.log(`\nVelmora is at ${address}`);
  if (hasSamples) {
    const password = process.env.VELMORA_SAMPLE_PASSWORD ?? 'velmora2026';
    console.log(`Sign in as milica.saric with the password ${password}`);
    console.log(
      'Others with the same password: nikola.djukic, petar.ilic (code by e-mail), ana.kovac (accountant), operator'
    );
  } else {
    console.log('Sign in with your account, or make one there');
  }
  console.log(`Mail that it sends lies at ${outbox}\nStop it with Ctrl+C.`);
  openBrowser(address);
});

function openBrowser(address) {
  const { BROWSER, CI, DISPLAY, WAYLAND_DISPLAY } = process.env;
  const hasNoScreen = process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY;
  if (BROWSER === 'none' || CI || hasNoScreen) return;
  const openers = { darwin: ['open', address], win32: ['cmd', '/c', 'start', '""', address] };
  const [program, ...args] = BROWSER
    ? [BROWSER, address]
    : (openers[process.platform] ?? ['xdg-open', address]);
  spawn(program, args, { stdio: 'ignore', detached: true })
    .on('error', () => {})
    .unref();
}
