import type { Call, Unbuilt } from './form.ts';

export type ModelFormat = 'glb' | 'fbx' | 'obj';

export interface ModelAssetRequest {
  assetId: string;
  format?: string | null;
  /** The board that gives the right to read, where the model is somebody else's. */
  sharedBoardId?: string | null;
  ownedBoardId?: string | null;
}

export interface ModelAssetResolution {
  ok: boolean;
  status:
    | 'local_available'
    | 'repaired_from_presigned_remote'
    | 'missing_asset_id'
    | 'board_scope_invalid'
    | 'no_remote_session'
    | 'presign_not_applicable'
    | 'remote_missing'
    | 'remote_unavailable'
    | 'account_scope_changed'
    | 'cache_write_failed'
    | 'broken_reference';
  localPath: string | null;
  error?: string | null;
}

export type SavedModel = { success: true; localPath: string; ext: ModelFormat } | { success: false; error: string };

export interface SketchUpImportRequest {
  path: string;
  /** A new one marks a new request. */
  requestId: string;
  requestedAtMs: number;
}

export type SavedPlugin = { saved: true; filePath: string; fileName: string } | { saved: false; canceled: true };

export interface ThreedCalls {
  'download-plugin': Call<void, SavedPlugin>;
  /** Answers the path of the file. */
  'download-to-temp': Call<string, string>;
  'save-glb-local': Call<{ url: string; taskId: string }, SavedModel>;
  'delete-glb-local': Call<string, true>;
  /** Answers a "file:" address. */
  'get-glb-local-path': Call<string, string | null>;
  'convert-and-save': Unbuilt;
  /** Answers the path of the file. */
  'check-converted': Call<{ taskId: string; format: string }, string | null>;
  'threed:resolve-model-asset': Call<ModelAssetRequest, ModelAssetResolution>;
  'check-sketchup': Call<void, boolean>;
  'send-to-sketchup': Call<string, SketchUpImportRequest & { success: true }>;
  'threed:server-status': Call<void, { serverConfigured: boolean }>;
}
