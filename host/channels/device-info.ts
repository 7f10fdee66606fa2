import os from 'node:os';
import { readDeviceModel } from '../device-model.ts';
import { app, screen } from '../electron.ts';
import { serveCall } from '../serve.ts';

export const getDeviceInfo = serveCall('device:get-info', async () => {
  const processors = fact(os.cpus) ?? [];
  const { manufacturer, model } = await readDeviceModel();
  const display = fact(() => screen.getPrimaryDisplay());
  return {
    platform: fact(os.platform),
    platformVersion: fact(os.release),
    arch: fact(os.arch),
    cpuModel: processors[0]?.model ?? null,
    cpuCores: processors.length || null,
    ramTotalMB: fact(() => Math.round(os.totalmem() / 1024 / 1024)),
    deviceModel: model,
    manufacturer,
    appVersion: fact(() => app.getVersion()),
    electronVersion: process.versions.electron ?? null,
    chromeVersion: process.versions.chrome ?? null,
    nodeVersion: process.versions.node ?? null,
    screenWidth: display?.size.width ?? null,
    screenHeight: display?.size.height ?? null,
    screenScale: display?.scaleFactor ?? null
  };
});

/** One fact that the system refuses must not cost the others. */
function fact<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}
