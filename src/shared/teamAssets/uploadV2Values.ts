/** Rules for the values of the second team upload protocol. The error code is that of the first rule that failed. */
import { isPlainRecord } from '../board/content/plainValues.ts';
import { MAX_ASSET_BYTES } from '../limits.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import { isUuid } from '../records/shapes.ts';
import { isOrganizationId } from '../teams/teamValues.ts';
import type { TeamImageExtension, TeamImageMimeType } from './uploadV2Messages.ts';

export const TEAM_ASSET_PROTOCOL_VERSION = 2;
/** The minimum width and height of an image card on the board. */
export const MIN_IMAGE_SIDE = 48;

export const MIME_BY_EXT = Object.freeze({
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
} as const satisfies Record<TeamImageExtension, TeamImageMimeType>);
export const EXT_BY_MIME = Object.freeze({
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
} as const satisfies Record<TeamImageMimeType, TeamImageExtension>);

export class TeamAssetUploadV2ContractError extends Error {
  override readonly name = 'TeamAssetUploadV2ContractError';
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

/** Returns false to reject the value with the code of its message. A rule with its own code throws instead. */
export type Rule = (value: unknown, message: LooseRecord) => boolean;

export function refuse(code: string): never {
  throw new TeamAssetUploadV2ContractError(code);
}

/**
 * Returns the same object if it has exactly the listed keys and each value is accepted by its rule. Rules are checked
 * in the listed order.
 */
export function requireMessage<Message>(
  value: unknown,
  rules: { [Key in keyof Message]-?: Rule },
  code: string,
): Message {
  const entries = Object.entries<Rule>(rules);
  const isExact = isExactPlainRecord(
    value,
    entries.map(([key]) => key),
  );
  if (!isExact) refuse(code);
  if (!entries.every(([key, accepts]) => accepts(value[key], value))) refuse(code);
  return value as Message;
}

/** Stricter than `hasExactKeys`: also rejects class instances and symbol keys. */
export function isExactPlainRecord(value: unknown, keys: readonly string[]): value is LooseRecord {
  if (!isPlainRecord(value)) return false;
  const own = Reflect.ownKeys(value);
  return own.length === keys.length && keys.every((key) => Object.hasOwn(value, key));
}

export function isSafeText(value: unknown): value is string {
  if (typeof value !== 'string' || value.length < 1 || value.length > 200) return false;
  return value === value.trim() && !hasControlCharacters(value);
}

export function hasControlCharacters(text: string): boolean {
  return /[\u0000-\u001f\u007f-\u009f]/.test(text);
}

export function isAssetId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

export function isTeamImageMedia(mimeType: unknown, fileExt: unknown): boolean {
  return (
    typeof fileExt === 'string' && Object.hasOwn(MIME_BY_EXT, fileExt) && Reflect.get(MIME_BY_EXT, fileExt) === mimeType
  );
}

export function isTeamImageMimeType(value: unknown): value is TeamImageMimeType {
  return typeof value === 'string' && Object.hasOwn(EXT_BY_MIME, value);
}

export function isImageSize(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= MAX_ASSET_BYTES;
}

export function isRevision(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

const withCode =
  (code: string, accepts: (value: unknown) => boolean): Rule =>
  (value) =>
    accepts(value) || refuse(code);

/** The rules are named after the values that they accept. */
export const rules = {
  anything: () => true,
  only:
    (expected: unknown): Rule =>
    (value) =>
      value === expected,
  safeText: isSafeText,
  uuid: isUuid,
  boolean: withCode('team_asset_upload_v2_boolean_invalid', (value) => typeof value === 'boolean'),
  protocol: withCode('team_asset_upload_v2_protocol_invalid', (value) => value === TEAM_ASSET_PROTOCOL_VERSION),
  assetId: withCode('team_asset_upload_v2_asset_id_invalid', isAssetId),
  organizationId: withCode('team_asset_upload_v2_organization_id_invalid', isOrganizationId),
  authority: withCode(
    'team_asset_upload_v2_authority_invalid',
    (value) => value === 'team_member' || value === 'external_editor',
  ),
  size: withCode('team_asset_upload_v2_size_invalid', isImageSize),
  mimeType: withCode('team_asset_upload_v2_media_invalid', isTeamImageMimeType),
  /** Checks that a `fileExt` matches the `mimeType` of the same message. */
  media: ((fileExt, { mimeType }) =>
    isTeamImageMedia(mimeType, fileExt) || refuse('team_asset_upload_v2_media_invalid')) satisfies Rule,
  bytes: withCode(
    'team_asset_upload_v2_bytes_invalid',
    (value) => value instanceof Uint8Array && isImageSize(value.byteLength),
  ),
  geometry: (value: unknown) => Boolean(validateGeometry(value)),
} as const;

export interface TeamImageGeometry {
  x: number;
  y: number;
  width: number;
  height: number;
}

export function validateGeometry(value: unknown): TeamImageGeometry {
  const isSide = (side: unknown) => Number.isFinite(side) && Number(side) >= MIN_IMAGE_SIDE;
  return requireMessage<TeamImageGeometry>(
    value,
    { x: Number.isFinite, y: Number.isFinite, width: isSide, height: isSide },
    'team_asset_upload_v2_geometry_invalid',
  );
}
