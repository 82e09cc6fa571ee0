/** The feature flag for everything that needs the office editors. It is set to "1" or "0" when the program starts. */
export const OFFICE_DESKTOP_FLAG = 'OFFICE_DESKTOP_ENABLED';

export interface OfficeSwitchFacts {
  value: string | undefined;
  packaged: boolean;
  platform: string;
}

/**
 * By default, the office editors are available in development. The installed program supports them only on Windows and
 * if the flag is "1".
 */
export function resolveOfficeDesktopEnabled({ value, packaged, platform }: OfficeSwitchFacts): boolean {
  if (value === '0') return false;
  return !packaged || (value === '1' && platform === 'win32');
}

/** Returns the value that was determined at start. */
export function isOfficeDesktopEnabled(settings: Readonly<Record<string, string | undefined>>): boolean {
  return settings[OFFICE_DESKTOP_FLAG] === '1';
}
