/** The device as browsers describe it. Newer ones name the platform apart from the rest. */
export interface DeviceDescription {
  userAgent?: string;
  platform?: string;
  userAgentData?: { platform?: string };
  maxTouchPoints?: number;
}

/** For which system the desktop program could be installed on this device. Null for phones, tablets and other systems. */
export function desktopPlatform(
  device: DeviceDescription | undefined = globalThis.navigator as DeviceDescription | undefined,
): 'windows' | 'mac' | null {
  if (!device) return null;
  const { userAgent = '', maxTouchPoints = 0 } = device;
  const platform = device.userAgentData?.platform ?? device.platform ?? '';
  if (/android|iphone|ipad|ipod/i.test(userAgent) || /android|ios/i.test(platform)) return null;
  // "Darwin" contains "win", but is no name that a browser gives.
  if (/win/i.test(platform) || /windows/i.test(userAgent)) return 'windows';
  // Tablets call themselves a Mac.
  const isMac = /mac/i.test(platform) || /macintosh|mac os x/i.test(userAgent);
  return isMac && maxTouchPoints <= 1 ? 'mac' : null;
}
