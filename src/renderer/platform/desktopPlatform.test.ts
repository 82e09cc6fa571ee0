import { expect, test } from 'vitest';
import { type DeviceDescription, desktopPlatform } from './desktopPlatform.ts';

test.each<[string, DeviceDescription | undefined, ReturnType<typeof desktopPlatform>]>([
  ['Windows', { platform: 'Win32', userAgent: 'Mozilla/5.0 (Windows NT 10.0)' }, 'windows'],
  ['a Mac', { platform: 'MacIntel', userAgent: 'Mozilla/5.0 (Macintosh)', maxTouchPoints: 0 }, 'mac'],
  ['a tablet that calls itself a Mac', { platform: 'MacIntel', userAgent: 'Macintosh', maxTouchPoints: 5 }, null],
  ['an iPhone', { platform: 'iPhone', userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18 like Mac OS X)' }, null],
  ['Android', { userAgentData: { platform: 'Android' }, userAgent: 'Mozilla/5.0 (Linux; Android 15)' }, null],
  ['Linux', { platform: 'Linux x86_64', userAgent: 'Mozilla/5.0 (X11; Linux x86_64)' }, null],
  ['no browser', undefined, null],
])('%s', (_name, device, expected) => {
  expect(desktopPlatform(device)).toBe(expected);
});
