/** Hands the background removal its model. It is downloaded at the first use. */
import type { VisionFailure } from '../../../shared/vision/modelFiles.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { ModelAssetCache } from './modelAssetCacheService.ts';
import { modelCaches } from './modelCaches.ts';
import { withVisionErrors } from './visionErrors.ts';

interface PreparedModel {
  path: string;
  sha256: string | null;
  version: string;
}

export type LoadedModel = { ok: true; version: string; bytes: Uint8Array<ArrayBuffer> } | VisionFailure;

export function createBgRemoverModelService(cache: ModelAssetCache = modelCaches.background) {
  /** Later loads of this run need no network. */
  let prepared: PreparedModel | null = null;

  async function read({ path, sha256, version }: PreparedModel): Promise<LoadedModel> {
    const bytes = new Uint8Array(await files.readFile(path));
    if (sha256 && (await sha256Of(bytes)) !== sha256) throw new Error('IS-Net model sha256 mismatch');
    return { ok: true, version, bytes };
  }

  async function loadBgRemoverModel(): Promise<LoadedModel> {
    if (prepared) {
      try {
        return await read(prepared);
      } catch {
        prepared = null; // The file was damaged or deleted, so it is downloaded again.
      }
    }
    const { configured, cached, code, version, files: statuses } = await cache.prepare();
    const file = statuses.model;
    if (!configured || !cached || !file?.valid) {
      return { ok: false, code: code ?? 'bg_remover_model_unavailable', error: 'IS-Net model is not available' };
    }
    const found = { path: file.path, sha256: file.expectedSha256, version };
    const loaded = await read(found);
    prepared = found;
    return loaded;
  }

  return {
    loadBgRemoverModel,
    register(channels: AppChannels): void {
      channels.handle('bg-remover:load-model', () => withVisionErrors('bg_remover_model_error', loadBgRemoverModel));
    },
  };
}

export const bgRemoverModelService = createBgRemoverModelService();
