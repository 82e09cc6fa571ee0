/** The part of `navigator` that identifies the device. Newer browsers have the platform in `userAgentData`. */
export interface DeviceDescription {
  userAgent?: string;
  platform?: string;
  userAgentData?: { platform?: string };
  maxTouchPoints?: number;
}

/**
 * Returns the operating system for which the desktop program can be installed on this device, or null for phones,
 * tablets and other systems.
 */
export function desktopPlatform(
  device: DeviceDescription | undefined = globalThis.navigator as DeviceDescription | undefined,
): 'windows' | 'mac' | null {
  if (!device) return null;
  const { userAgent = '', maxTouchPoints = 0 } = device;
  const platform = device.userAgentData?.platform ?? device.platform ?? '';
  if (/android|iphone|ipad|ipod/i.test(userAgent) || /android|ios/i.test(platform)) return null;
  // "Darwin" contains "win", but no browser reports that name.
  if (/win/i.test(platform) || /windows/i.test(userAgent)) return 'windows';
  // Tablets identify themselves as a Mac, but have a touch screen.
  const isMac = /mac/i.test(platform) || /macintosh|mac os x/i.test(userAgent);
  return isMac && maxTouchPoints <= 1 ? 'mac' : null;
}
