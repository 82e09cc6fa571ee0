import type { TeamAiScope } from './ai.ts';
import type { Call } from './form.ts';
import type { OfKnownAccount } from './projectAnswers.ts';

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

export interface ModelConversionRequest extends OfKnownAccount {
  format?: string;
  /** The job that made the model. Null for models that were made without the server: they cannot be converted. */
  serverJobId?: string | null;
  teamScope?: TeamAiScope | null;
  /** Of a team's conversion: chosen by the page, so that a repeated request starts no second one. */
  conversionId?: string;
  /** Reads a team's conversions instead of asking for one. */
  statusOnly?: boolean;
}

export interface TeamConversion {
  conversionId: string | null;
  format: string | null;
  status: string | null;
  assetId: string | null;
  mimeType: string | null;
  fileExt: string | null;
  sizeBytes: number | null;
  failureCode: string | null;
}

export interface ModelConversion {
  success: boolean;
  serverBacked: true;
  cached: boolean;
  /** Where the file can be downloaded. */
  url: string | null;
  assetId: string | null;
  historyId: string | null;
  r2Key: string | null;
  mimeType: string | null;
  sizeBytes: number | null;
  conversionJobId: string | null;
  /** With its dot; ".zip" for a model with its textures. */
  ext: string;
}

interface TeamConversionFacts extends Omit<TeamAiScope, 'accountUserId'> {
  success: true;
  serverBacked: true;
  jobId: string;
  historyId: string | null;
}

export type ModelConversionAnswer =
  | ModelConversion
  | (TeamConversionFacts & { convertedFormats: TeamConversion[] })
  | (TeamConversionFacts & TeamConversion & { cached: boolean; ext: string })
  | {
      success: false;
      error: string;
      message: string;
      code?: string;
      serverBacked?: true;
      ext?: string;
      status?: number | 'timeout' | null;
      details?: unknown;
    };

export interface ThreedCalls {
  'download-plugin': Call<void, SavedPlugin>;
  /** Returns the path of the file. */
  'download-to-temp': Call<string, string>;
  'save-glb-local': Call<{ url: string; taskId: string }, SavedModel>;
  'delete-glb-local': Call<string, true>;
  /** Returns a "file:" address. */
  'get-glb-local-path': Call<string, string | null>;
  'convert-and-save': Call<ModelConversionRequest, ModelConversionAnswer>;
  /** Returns the path of the file. */
  'check-converted': Call<{ taskId: string; format: string }, string | null>;
  'threed:resolve-model-asset': Call<ModelAssetRequest, ModelAssetResolution>;
  'check-sketchup': Call<void, boolean>;
  'send-to-sketchup': Call<string, SketchUpImportRequest & { success: true }>;
  'threed:server-status': Call<void, { serverConfigured: boolean }>;
}
