/** One switch for everything that depends on the office editors. The start settles it once to "1" or "0". */
export const OFFICE_DESKTOP_FLAG = 'OFFICE_DESKTOP_ENABLED';

export interface OfficeSwitchFacts {
  value: string | undefined;
  packaged: boolean;
  platform: string;
}

/** An installed program has the editors on Windows only; a development run has them unless told otherwise. */
export function resolveOfficeDesktopEnabled({ value, packaged, platform }: OfficeSwitchFacts): boolean {
  if (value === '0') return false;
  return !packaged || (value === '1' && platform === 'win32');
}

/** What the start settled, for everybody who asks later. */
export function isOfficeDesktopEnabled(settings: Readonly<Record<string, string | undefined>>): boolean {
  return settings[OFFICE_DESKTOP_FLAG] === '1';
}
