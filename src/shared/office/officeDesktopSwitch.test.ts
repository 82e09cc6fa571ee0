import { expect, test } from 'vitest';
import { resolveOfficeDesktopEnabled } from './officeDesktopSwitch.ts';

test.each([
  [undefined, false, 'linux', true],
  ['yes', false, 'linux', true],
  ['0', false, 'win32', false],
  ['1', true, 'win32', true],
  [undefined, true, 'win32', false],
  ['1', true, 'darwin', false],
])('value %s, packaged %s, on %s: %s', (value, packaged, platform, enabled) => {
  expect(resolveOfficeDesktopEnabled({ value, packaged, platform })).toBe(enabled);
});
