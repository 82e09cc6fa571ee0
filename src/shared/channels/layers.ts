/** The layer engine in the main process. It creates a layer from an AI result, and combines layers into one image. */

import type { PixelSize } from '../ai/serverJobStatus.ts';
import type { ProjectId } from '../ids.ts';
import type { LayerAdjust } from '../layers/layerAdjust.ts';
import type { LayerAlign, LayerEngine, SizeChoice, SizeRule } from '../layers/layerStack.ts';
import type { Call } from './form.ts';

/**
 * On a team board, new images are saved under this draft. Release it after the board with the images has been saved.
 */
export interface LayerTeamScope {
  boardId: ProjectId;
  feature: string;
  draftId: string;
}

interface LayerCall {
  expectedUserId: string;
  /** Null on a personal board. */
  team?: LayerTeamScope | null;
  /** The personal board that shows the images. Some of them may belong to other people. */
  sharedBoardId?: string | null;
}

export interface LayerAnalyzeRequest extends LayerCall {
  /** The image that was sent to the AI. */
  inputAssetId: string;
  resultAssetId: string;
  /**
   * What the user marked on that image, in any size. White: areas to change. Gray: boxes for new people or vehicles.
   * Blue: points on a surface without an outline. Black: not marked. Without this mask, the layer contains all changes.
   */
  intentMaskAssetId?: string | null;
  /** The size of the layer stack before this result was added. */
  frame: PixelSize;
  engine?: LayerEngine;
  /** What to do if the result is larger than the frame: "fit" scales it down, "full" enlarges the frame. */
  sizeChoice?: SizeChoice | null;
  /**
   * Uses the whole result. A different light or season, for example, changes the image evenly, so no mask can be found.
   */
  whole?: boolean;
  /** Also includes changes outside of the marked areas. */
  open?: boolean;
}

export interface LayerAnalysis {
  align: LayerAlign;
  sizeRule: SizeRule;
  /** Larger than before if the result has enlarged the frame. */
  frame: PixelSize;
  /** The part of the image that the layer covers, from 0 to 1. */
  coverage: number;
  /** True if the result doesn't change anything. */
  empty: boolean;
  report: Readonly<Record<string, unknown>>;
}

export interface CompositeLayer {
  resultAssetId: string;
  maskAssetId?: string | null;
  align: LayerAlign;
  sizeRule: SizeRule;
  opacity?: number;
  adjust?: LayerAdjust;
  hidden?: boolean;
}

export interface LayerCompositeRequest extends LayerCall {
  baseAssetId: string;
  frame: PixelSize;
  /** From bottom to top. */
  layers: readonly CompositeLayer[];
}

export interface LayerComposite extends PixelSize {
  assetId: string;
  /** Only set on a team board. */
  assetObjectId?: string;
  /** The image couldn't be uploaded and is only on this computer. */
  remotePending?: true;
  mimeType: 'image/png' | 'image/jpeg' | 'image/webp';
}

export interface LayerFailure {
  ok: false;
  /** Starts with "layer_", or is "asset_write_account_changed". */
  code: string;
}

export type LayerAnalyzeAnswer =
  ({ ok: true; maskAssetId: string; maskAssetObjectId?: string } & LayerAnalysis) | LayerFailure;

export type LayerCompositeAnswer = ({ ok: true } & LayerComposite) | LayerFailure;

export interface LayerCalls {
  'layer:analyze': Call<LayerAnalyzeRequest, LayerAnalyzeAnswer>;
  'layer:composite': Call<LayerCompositeRequest, LayerCompositeAnswer>;
}
