import type { DeviceInfo } from '#contract/bridge.ts';

type ClientHints = { platform?: string; architecture?: string };
type HintingNavigator = Navigator & { userAgentData?: ClientHints; deviceMemory?: number };

/** What a browser tells of its device, in the host's record. */
export function webDeviceInfo(): DeviceInfo {
  const { userAgentData, deviceMemory, platform, hardwareConcurrency } = navigator as HintingNavigator;
  const memoryMB = Math.round(Number(deviceMemory) * 1024);
  return {
    platform: userAgentData?.platform || platform || null,
    platformVersion: null,
    arch: userAgentData?.architecture || null,
    cpuModel: null,
    cpuCores: hardwareConcurrency || null,
    ramTotalMB: Number.isFinite(memoryMB) ? memoryMB || null : null,
    deviceModel: null,
    manufacturer: null,
    appVersion: null,
    electronVersion: null,
    chromeVersion: null,
    nodeVersion: null,
    screenWidth: globalThis.screen?.width || null,
    screenHeight: globalThis.screen?.height || null,
    screenScale: globalThis.devicePixelRatio || null
  };
}
