/** The layer engine of the main process: makes a layer out of an AI result, and one picture out of layers. */

import type { PixelSize } from '../ai/serverJobStatus.ts';
import type { LayerAdjust } from '../layers/layerAdjust.ts';
import type { LayerAlign, LayerEngine, SizeChoice, SizeRule } from '../layers/layerStack.ts';
import type { Call } from './form.ts';

/** On a team board, what is made is saved under this draft. Release it once the board that names the pictures is saved. */
export interface LayerTeamScope {
  boardId: string;
  feature: string;
  draftId: string;
}

interface LayerCall {
  expectedUserId: string;
  /** Null on a personal board. */
  team?: LayerTeamScope | null;
  /** The personal board that shows the pictures. Some can belong to other people on it. */
  sharedBoardId?: string | null;
}

export interface LayerAnalyzeRequest extends LayerCall {
  /** The picture that the AI received. */
  inputAssetId: string;
  resultAssetId: string;
  /**
   * What the user marked on that picture, in any size. White: areas to change. Gray: boxes for new people or vehicles.
   * Blue: points on a surface without an outline. Black: nothing. Without marks, the layer shows all changes.
   */
  intentMaskAssetId?: string | null;
  /** The size of the layer stack before this result. */
  frame: PixelSize;
  engine?: LayerEngine;
  /** For a result that is larger than the frame: "fit" scales it down, "full" enlarges the frame. */
  sizeChoice?: SizeChoice | null;
  /** Shows the whole result: a change of light or season, for example, is an even change that no mask finds. */
  whole?: boolean;
  /** The marks add to the changes elsewhere instead of limiting them. */
  open?: boolean;
}

export interface LayerAnalysis {
  align: LayerAlign;
  sizeRule: SizeRule;
  /** Larger than before if the size rule is "result_full". */
  frame: PixelSize;
  /** The share of the picture that the layer covers, 0 to 1. */
  coverage: number;
  /** The result changes nothing. */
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
  /** From the bottom to the top. */
  layers: readonly CompositeLayer[];
}

export interface LayerComposite extends PixelSize {
  assetId: string;
  /** On a team board only. */
  assetObjectId?: string;
  /** Without a connection, the picture is on this computer alone. */
  remotePending?: true;
  mimeType: 'image/png' | 'image/jpeg';
}

export interface LayerFailure {
  ok: false;
  /** "layer_…", or "asset_write_account_changed". */
  code: string;
}

export type LayerAnalyzeAnswer =
  ({ ok: true; maskAssetId: string; maskAssetObjectId?: string } & LayerAnalysis) | LayerFailure;

export type LayerCompositeAnswer = ({ ok: true } & LayerComposite) | LayerFailure;

export interface LayerCalls {
  'layer:analyze': Call<LayerAnalyzeRequest, LayerAnalyzeAnswer>;
  'layer:composite': Call<LayerCompositeRequest, LayerCompositeAnswer>;
}
