/** Validates the requests that windows send to the layer engine. The first invalid field determines the error. */
import type { PixelSize } from '../../../shared/ai/serverJobStatus.ts';
import type { LayerTeamScope } from '../../../shared/channels/layers.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { isValidLayerAdjust, layerAdjustOf } from '../../../shared/layers/layerAdjust.ts';
import {
  LAYER_ENGINES,
  type LayerAlign,
  type LayerEngine,
  MAX_FRAME_SIDE,
  MAX_LAYERS,
  SIZE_CHOICES,
  SIZE_RULES,
  type SizeChoice,
} from '../../../shared/layers/layerStack.ts';
import { finiteNumberOf, type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { sha256Hex } from '../../../shared/records/shapes.ts';
import type { ComposedLayer } from './engine/layerComposite.ts';

/**
 * Limits the distance from 1, so a scale may lie between 0.8 and 1.2.
 */
const MAX_ALIGN_SCALE_DELTA = 0.2;
/**
 * Limits the distance from 0 in both directions, so a shift may lie between -0.2 and 0.2.
 */
const MAX_ALIGN_SHIFT = 0.2;
/** Allows for rounding errors: 1.2 - 1 is slightly more than 0.2. */
const ROUNDING = 1e-9;
/**
 * The prefix must be followed by 1 to 120 characters. The anchors refuse ids with other text
 * before or after them.
 */
const TEAM_BOARD = /^teamboard_[A-Za-z0-9_-]{1,120}$/;
/**
 * Applies to the feature as well as to the draft id.
 */
const DRAFT_NAME = /^[A-Za-z0-9_.:-]{1,200}$/;

export interface AnalyzeRequest {
  inputAssetId: string;
  resultAssetId: string;
  intentMaskAssetId: string | null;
  frame: PixelSize;
  engine: LayerEngine;
  sizeChoice: SizeChoice | null;
  whole: boolean;
  open: boolean;
  team: LayerTeamScope | null;
}

export interface CompositeRequest {
  baseAssetId: string;
  frame: PixelSize;
  layers: readonly CheckedLayer[];
  team: LayerTeamScope | null;
}

/** A layer with asset ids instead of the images. */
export interface CheckedLayer extends Omit<ComposedLayer, 'resultBuffer' | 'maskBuffer'> {
  resultAssetId: string;
  /**
   * Null is possible only with the size rule result_full, see layerOf.
   */
  maskAssetId: string | null;
  opacity: number;
  hidden: boolean;
}

/**
 * The properties are evaluated from top to bottom, so their order decides which error a request
 * with several invalid fields gets. An unknown engine becomes gpt and an unknown size choice
 * becomes null, both without an error. The two flags need a literal true, so 1 or "true" counts as
 * false.
 */
export function readAnalyzeRequest(payload: LooseRecord): AnalyzeRequest {
  return {
    inputAssetId: assetIdOf(payload, 'inputAssetId', 'layer_input_asset_id_invalid'),
    resultAssetId: assetIdOf(payload, 'resultAssetId', 'layer_result_asset_id_invalid'),
    intentMaskAssetId: payload.intentMaskAssetId
      ? assetIdOf(payload, 'intentMaskAssetId', 'layer_intent_mask_asset_id_invalid')
      : null,
    frame: frameOf(payload),
    engine: LAYER_ENGINES.find((engine) => engine === payload.engine) ?? 'gpt',
    sizeChoice: SIZE_CHOICES.find((choice) => choice === payload.sizeChoice) ?? null,
    whole: payload.whole === true,
    open: payload.open === true,
    team: teamOf(payload),
  };
}

/**
 * Checks the base image and the frame before the layers, and the team last. One invalid layer
 * refuses the whole request.
 */
export function readCompositeRequest(payload: LooseRecord): CompositeRequest {
  const baseAssetId = assetIdOf(payload, 'baseAssetId', 'layer_base_asset_id_invalid');
  const frame = frameOf(payload);
  const { layers } = payload;
  // The length is checked before any layer is read, which limits the work for one request. An
  // empty list passes.
  if (!Array.isArray(layers) || layers.length > MAX_LAYERS) throw codedError('layer_layers_invalid');
  return { baseAssetId, frame, layers: layers.map((layer) => layerOf(recordOf(layer))), team: teamOf(payload) };
}

function layerOf(layer: LooseRecord): CheckedLayer {
  const sizeRule = SIZE_RULES.find((rule) => rule === layer.sizeRule);
  if (!sizeRule) throw codedError('layer_size_rule_invalid');
  // A missing or null opacity counts as 1. An explicit 0 is kept, because only null and undefined
  // are replaced.
  const opacity = finiteNumberOf(layer.opacity ?? 1);
  if (opacity === null || opacity < 0 || opacity > 1) throw codedError('layer_opacity_invalid');
  if (!isValidLayerAdjust(layer.adjust)) throw codedError('layer_adjust_invalid');
  const resultAssetId = assetIdOf(layer, 'resultAssetId', 'layer_result_asset_id_invalid');
  // Every size rule except result_full needs a mask. With result_full the mask is optional, but
  // one that is given must still be a valid id. An empty string counts as not given there.
  const needsMask = sizeRule !== 'result_full' || Boolean(layer.maskAssetId);
  return {
    opacity,
    adjust: layerAdjustOf(layer),
    resultAssetId,
    maskAssetId: needsMask ? assetIdOf(layer, 'maskAssetId', 'layer_mask_asset_id_invalid') : null,
    align: alignOf(layer.align),
    hidden: layer.hidden === true,
  };
}

function alignOf(value: unknown): LayerAlign {
  const align = recordOf(value);
  const [sx, sy, tx, ty] = [align.sx, align.sy, align.tx, align.ty].map(finiteNumberOf);
  const isWithin = (number: number | null | undefined, limit: number): number is number =>
    typeof number === 'number' && Math.abs(number) <= limit + ROUNDING;
  // A scale is judged by its distance from 1: 0.9 gives -0.1 and passes, 1.25 gives 0.25 and
  // fails.
  const isScale = (number: number | null | undefined): number is number =>
    typeof number === 'number' && isWithin(number - 1, MAX_ALIGN_SCALE_DELTA);
  // No default is filled in: a single value that is null or out of range refuses the whole
  // alignment.
  if (!isScale(sx) || !isScale(sy) || !isWithin(tx, MAX_ALIGN_SHIFT) || !isWithin(ty, MAX_ALIGN_SHIFT)) {
    throw codedError('layer_align_invalid');
  }
  // Builds a new object, so other fields that the window sent along are dropped.
  return { sx, sy, tx, ty };
}

/**
 * The caller passes the error code, so that the error tells which field was invalid.
 */
function assetIdOf(record: LooseRecord, field: string, code: string): string {
  const assetId = sha256Hex.safeParse(record[field]);
  if (!assetId.success) throw codedError(code);
  return assetId.data;
}

function frameOf({ frame }: LooseRecord): PixelSize {
  const [width, height] = [recordOf(frame).width, recordOf(frame).height].map(finiteNumberOf);
  // Number.isInteger is false for null and undefined, so the comparisons see only integers. 0 and
  // 1.5 are refused, 1 and MAX_FRAME_SIDE pass.
  const isSide = (side: number | null | undefined): side is number =>
    Number.isInteger(side) && Number(side) >= 1 && Number(side) <= MAX_FRAME_SIDE;
  if (!isSide(width) || !isSide(height)) throw codedError('layer_frame_size_invalid');
  return { width, height };
}

function teamOf({ team }: LooseRecord): LayerTeamScope | null {
  // A request without a team is valid. A team that is given must be complete, because one invalid
  // field refuses the request.
  if (team === undefined || team === null) return null;
  const { boardId, feature, draftId } = recordOf(team);
  const isText = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value);
  if (!isText(boardId, TEAM_BOARD) || !isText(feature, DRAFT_NAME) || !isText(draftId, DRAFT_NAME)) {
    throw codedError('layer_team_scope_invalid');
  }
  return { boardId, feature, draftId };
}
