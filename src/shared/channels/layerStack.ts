/** The layer store on the server, which all computers of an account, or all members of a team board, share. */
import type { PixelSize } from '../ai/serverJobStatus.ts';
import type { Layer } from '../layers/layerStack.ts';
import type { Call } from './form.ts';

/** Absent fields stay as they are. */
export interface LayerEdit extends Partial<Pick<Layer, 'name' | 'opacity' | 'adjust'>> {
  layerId: string;
  /** False brings a removed layer back. */
  isRemoved?: boolean;
}

export interface LayerStackEdits {
  layers?: readonly LayerEdit[];
  /** Layer ids from the bottom to the top. Layers that it doesn't name stay on top. */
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

/** "open", "get" and everything that changes a stack answer the stack; "listBySources" answers a list. */
export type LayerStackOperation =
  /** The default stack of a picture; null if it has none. */
  | { operation: 'open'; sourceAssetId: string; versionLayerId?: string | null }
  | { operation: 'get'; stackId: string; versionLayerId?: string | null }
  /** The default stack of a picture. Fails with "layer_stack_default_conflict" if another computer was faster. */
  | ({ operation: 'create' } & NewLayerStack)
  /** Repeating it changes nothing. */
  | { operation: 'addLayer'; stackId: string; layer: Layer; frame?: PixelSize | null }
  | { operation: 'editLayers'; stackId: string; edits: LayerStackEdits }
  | ({
      operation: 'addVersion';
      historyId?: string | null;
      boardId?: string | null;
      nodeId?: string | null;
    } & LayerStackVersionFields)
  | ({ operation: 'updateVersion' } & LayerStackVersionFields)
  /** A further stack of a picture, for example of a copy on another board. */
  | ({ operation: 'newStack' } & NewLayerStack)
  | { operation: 'listBySources'; sourceAssetIds: readonly string[] };

export type LayerStackRequest = LayerStackOperation & {
  teamBoardId?: string | null;
  /** Refused if another account is signed in. */
  expectedUserId?: string;
};

export interface LayerStackRefusal {
  ok: false;
  code: string;
  /** The HTTP status, if the server has answered. */
  status: number | null;
}

export interface LayerStackCalls {
  'layer-stack:request': Call<LayerStackRequest, { ok: true; result: unknown } | LayerStackRefusal>;
}
