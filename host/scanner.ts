import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ScanRequest } from '#contract/bridge.ts';
import { runProgram } from '#documents/conversion/run-program.ts';
import { temporaryFolder } from './folders.ts';

export const isScanningEnabled = process.env.VELMORA_SCANNING !== '0';

const scanTimeoutMs = 30_000;

/** Scans one page to the given PNG file; fails when there is no scanner of that name. */
type ScanInterface = (request: ScanRequest, target: string) => Promise<void>;

const scanInterfaces: Partial<Record<NodeJS.Platform, ScanInterface>> = {
  win32: scanWithPowerShell,
  linux: scanWithSane
};

export async function scanPage(request: ScanRequest): Promise<Buffer> {
  const scan = scanInterfaces[process.platform];
  if (!scan) throw new Error('This system offers no scanning interface');
  const target = join(temporaryFolder, `${randomUUID()}-scan.png`);
  try {
    await scan(request, target);
    return await readFile(target);
  } finally {
    await rm(target, { force: true });
  }
}

async function scanWithSane({ deviceName, dpi, mode }: ScanRequest, target: string) {
  const list = await run('scanimage', ['--formatted-device-list=%d\t%v %m%n']);
  const devices = list.split('\n').map((line) => line.split('\t'));
  const device = devices.find((names) => names.includes(deviceName))?.[0];
  if (!device) throw new Error(`No scanner is named "${deviceName}"`);
  await run('scanimage', [
    `--device-name=${device}`,
    '--format=png',
    `--output-file=${target}`,
    `--resolution=${dpi}`,
    `--mode=${mode}`
  ]);
}

// The request travels by environment, so that no name of a device is ever read as a command.
const imageAcquisitionScript = `
$ErrorActionPreference = 'Stop'
$png = '{B96B3CAF-0728-11D3-9D7B-0000F81EF32E}'
$scanners = (New-Object -ComObject WIA.DeviceManager).DeviceInfos | Where-Object { $_.Type -eq 1 }
$scanner = $scanners | Where-Object { $_.Properties.Item('Name').Value -eq $env:SCAN_DEVICE } | Select-Object -First 1
if (-not $scanner) { throw "No scanner is named '$env:SCAN_DEVICE'" }
$page = $scanner.Connect().Items.Item(1)
$intents = @{ Color = 1; Gray = 2; Grayscale = 2; Lineart = 4 }
if ($intents.ContainsKey($env:SCAN_MODE)) { $page.Properties.Item('6146').Value = $intents[$env:SCAN_MODE] }
$page.Properties.Item('6147').Value = [int]$env:SCAN_DPI
$page.Properties.Item('6148').Value = [int]$env:SCAN_DPI
$convert = New-Object -ComObject WIA.ImageProcess
$convert.Filters.Add($convert.FilterInfos.Item('Convert').FilterID)
$convert.Filters.Item(1).Properties.Item('FormatID').Value = $png
$convert.Apply($page.Transfer($png)).SaveFile($env:SCAN_TARGET)
`;

async function scanWithPowerShell({ deviceName, dpi, mode }: ScanRequest, target: string) {
  const env = { SCAN_DEVICE: deviceName, SCAN_DPI: String(dpi), SCAN_MODE: mode, SCAN_TARGET: target };
  await run(
    'powershell.exe',
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command', imageAcquisitionScript],
    env
  );
}

async function run(program: string, args: string[], env: Record<string, string> = {}) {
  return (await runProgram(program, args, { env, timeoutMs: scanTimeoutMs })).toString();
}
