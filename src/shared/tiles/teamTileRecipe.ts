/**
 * The recipe of a tile image on a team board, which is stored in the organization's history, and the validation of such
 * images.
 */
import { z } from 'zod';
import { MAX_ASSET_BYTES } from '../limits.ts';
import { readExact } from '../records/exactRecord.ts';
import { anyValue, isUuid, sha256Hex } from '../records/shapes.ts';
import type { TileManagerRequest } from './tileManagerRequest.ts';
import { normalizeTileManagerSettings, type TileManagerSettings } from './tileManagerSettings.ts';

const RESULT_SIDES: readonly unknown[] = [1024, 2048];
const MAX_HISTORY_ID_LENGTH = 160;

const identifier = z
  .string()
  .refine((text) => text !== '' && text === text.trim() && !/[\u0000-\u001f\u007f]/.test(text));

const recipe = z
  .strictObject({
    feature: z.literal('tile_manager'),
    model: z.literal('local-tile-render'),
    tileManagerVersion: z.literal('tile-manager-v1'),
    sourceAssetId: sha256Hex,
    sourceNodeId: identifier.nullable(),
    sourceHistoryId: identifier.max(MAX_HISTORY_ID_LENGTH).nullable(),
    sourceProvenance: z.enum(['unknown', 'get_texture', 'seamless_texture', 'tile_manager']),
    settings: anyValue.refine(isNormalForm, { abort: true }).transform(normalizeTileManagerSettings),
    output: z.strictObject({ width: z.number(), height: z.number(), mime: z.literal('image/png') }),
  })
  .refine(({ sourceHistoryId, sourceProvenance }) => sourceHistoryId !== null || sourceProvenance === 'unknown')
  .refine(({ settings, output }) => output.width === settings.outputSize && output.height === settings.outputSize);

export type TeamTileRecipe = z.output<typeof recipe>;

/** Accepts only normalized settings, so that every reader of the history sees the same values. */
export function normalizeTeamTileRecipe(value: unknown): Readonly<TeamTileRecipe> {
  return readExact(recipe, value, () => new Error('team_tile_recipe_invalid'));
}

/** Derives the id from the operation, so that repeated requests don't create several entries. */
export function teamTileHistoryId(operationId: unknown): string {
  if (!isUuid(operationId)) throw new Error('team_tile_operation_invalid');
  return `team_tile_${operationId.replaceAll('-', '')}`;
}

/** The part of the image library that is needed for the validation. The main process passes its own. */
export type OpenPicture = (
  bytes: Uint8Array<ArrayBuffer>,
  options: { limitInputPixels: number; failOn: 'warning' },
) => {
  metadata(): Promise<{ format?: string; width?: number; height?: number; pages?: number }>;
  stats(): Promise<unknown>;
};

export async function validateTeamTileResult(
  { result, settings, output }: Pick<TileManagerRequest, 'result' | 'settings' | 'output'>,
  openPicture: OpenPicture,
): Promise<void> {
  if (result.mime !== 'image/png' || result.bytes.length > MAX_ASSET_BYTES) throw resultInvalid();
  const picture = openPicture(result.bytes, { limitInputPixels: 2048 * 2048, failOn: 'warning' });
  const { format, width, height, pages = 1 } = await picture.metadata();
  const isAsRequested =
    format === 'png' &&
    RESULT_SIDES.includes(width) &&
    width === height &&
    width === settings.outputSize &&
    width === output.width &&
    height === output.height &&
    output.mime === 'image/png' &&
    pages === 1;
  if (!isAsRequested) throw resultInvalid();
  // Decode all pixels, because that detects incomplete files.
  await picture.stats();
}

function isNormalForm(value: unknown): boolean {
  const normal = normalizeTileManagerSettings(value);
  const keys = Object.keys(normal) as (keyof TileManagerSettings)[];
  const given = value as Partial<TileManagerSettings> | null | undefined;
  return Object.keys(given ?? {}).length === keys.length && keys.every((key) => given?.[key] === normal[key]);
}

function resultInvalid(): Error {
  return new Error('team_tile_result_invalid');
}
