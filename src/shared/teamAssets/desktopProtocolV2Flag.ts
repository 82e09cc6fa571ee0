/**
 * Turns an untyped setting into one of three shared, frozen flag objects, so that a malformed
 * setting gets a state of its own and isn't mistaken for a disabled protocol.
 */
export type DesktopProtocolV2Flag =
  | { readonly state: 'OFF' | 'ON'; readonly code: null }
  | { readonly state: 'configuration-invalid'; readonly code: 'team_asset_protocol_v2_configuration_invalid' };

const OFF: DesktopProtocolV2Flag = Object.freeze({ state: 'OFF', code: null });
const ON: DesktopProtocolV2Flag = Object.freeze({ state: 'ON', code: null });
const INVALID: DesktopProtocolV2Flag = Object.freeze({
  state: 'configuration-invalid',
  code: 'team_asset_protocol_v2_configuration_invalid',
});

/** Reads the flag for the second team asset protocol. It must be missing, "0" or "1". */
export function parseDesktopProtocolV2Flag(setting: unknown): DesktopProtocolV2Flag {
  if (typeof setting !== 'object' || setting === null) return INVALID;
  // Sorting makes the key order irrelevant. An extra or missing key makes the setting invalid.
  if (Object.keys(setting).sort().join() !== 'present,value') return INVALID;
  const { present, value } = setting as { present: unknown; value: unknown };
  // A leftover value contradicts present: false, so { present: false, value: '1' } is invalid, not
  // OFF.
  if (present === false) return value === undefined || value === null ? OFF : INVALID;
  if (present !== true) return INVALID;
  if (value === '1') return ON;
  return value === '0' ? OFF : INVALID;
}
