/** The layers of images on the server, shared by all computers of an account or all members of a team board. */

import type { PixelSize } from '../ai/serverJobStatus.ts';
import type { ProjectId } from '../ids.ts';
import type { Layer } from '../layers/layerStack.ts';
import type { Call } from './form.ts';

/** Fields that are missing keep their values. */
export interface LayerEdit extends Partial<Pick<Layer, 'name' | 'opacity' | 'adjust'>> {
  layerId: string;
  /** False restores a removed layer. */
  isRemoved?: boolean;
}

export interface LayerStackEdits {
  layers?: readonly LayerEdit[];
  /** Layer ids from bottom to top. Layers that aren't listed stay at the top. */
  order?: readonly string[];
}

interface LayerStackVersionFields {
  stackId: string;
  versionLayerId: string;
  visibleLayerIds: readonly string[];
  viewAssetId: string;
}

interface NewLayerStack {
  stackId: string;
  sourceAssetId: string;
  base: PixelSize;
  frame: PixelSize;
}

/** "listBySources" returns a list, all other operations return the stack. */
export type LayerStackOperation =
  /** Returns the default stack of an image, or null if there is none. */
  | { operation: 'open'; sourceAssetId: string; versionLayerId?: string | null }
  | { operation: 'get'; stackId: string; versionLayerId?: string | null }
  /**
   * Creates the default stack of an image. Fails with "layer_stack_default_conflict" if another computer has already
   * created one.
   */
  | ({ operation: 'create' } & NewLayerStack)
  /** Repeating this has no further effect. */
  | { operation: 'addLayer'; stackId: string; layer: Layer; frame?: PixelSize | null }
  | { operation: 'editLayers'; stackId: string; edits: LayerStackEdits }
  | ({
      operation: 'addVersion';
      historyId?: string | null;
      boardId?: ProjectId | null;
      nodeId?: string | null;
    } & LayerStackVersionFields)
  | ({ operation: 'updateVersion' } & LayerStackVersionFields)
  /** Creates an additional stack, for example for a copy of the image on another board. */
  | ({ operation: 'newStack' } & NewLayerStack)
  | { operation: 'listBySources'; sourceAssetIds: readonly string[] };

export type LayerStackRequest = LayerStackOperation & {
  teamBoardId?: string | null;
  /** The request is rejected if another account is signed in. */
  expectedUserId?: string;
};

export interface LayerStackRefusal {
  ok: false;
  code: string;
  /** The HTTP status, or null if there was no response. */
  status: number | null;
}

export interface LayerStackCalls {
  'layer-stack:request': Call<LayerStackRequest, { ok: true; result: unknown } | LayerStackRefusal>;
}
