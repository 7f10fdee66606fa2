import { readFile } from 'node:fs/promises';
import { runBounded } from './programs/run-bounded.ts';

type DeviceModel = { manufacturer: string | null; model: string | null };

const computerSystemScript = `
$ErrorActionPreference = 'Stop'
Get-CimInstance -ClassName Win32_ComputerSystem |
  Select-Object @{n='manufacturer';e={$_.Manufacturer}}, @{n='model';e={$_.Model}} |
  ConvertTo-Json -Compress`;

export async function readDeviceModel(): Promise<DeviceModel> {
  try {
    const { manufacturer, model } = await readRawModel();
    return { manufacturer: textOrNull(manufacturer), model: textOrNull(model) };
  } catch {
    return { manufacturer: null, model: null };
  }
}

async function readRawModel(): Promise<{ manufacturer?: unknown; model?: unknown }> {
  switch (process.platform) {
    case 'win32': {
      const args = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', computerSystemScript];
      const answer = await runBounded('powershell.exe', args);
      return answer ? JSON.parse(answer) : {};
    }
    case 'darwin':
      return { manufacturer: 'Apple', model: await runBounded('/usr/sbin/sysctl', ['-n', 'hw.model']) };
    case 'linux': {
      const read = (name: string) =>
        readFile(`/sys/devices/virtual/dmi/id/${name}`, 'utf8').catch(() => null);
      const [manufacturer, model] = await Promise.all([read('sys_vendor'), read('product_name')]);
      return { manufacturer, model };
    }
    default:
      return {};
  }
}

function textOrNull(value: unknown) {
  return (typeof value === 'string' && value.trim()) || null;
}
