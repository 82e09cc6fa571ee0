/** Provides the model for background removal to windows. It is downloaded when it is first used. */
import type { Desktop } from '../../../desktop/contract.ts';
import type { LoadedModel } from '../../../shared/channels/bgRemover.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { VisionFailure } from '../../../shared/vision/modelFiles.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { sha256Of, sha256OfFile } from '../../utils/contentHash.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { ModelAssetCache } from './modelAssetCacheService.ts';
import { modelCaches } from './modelCaches.ts';
import { withVisionErrors } from './visionErrors.ts';

/**
 * A model file that passed the cache's check, with the address under which windows can fetch it.
 * If sha256 is null, the content is not compared with anything.
 */
interface PreparedModel {
  path: string;
  address: string;
  sha256: string | null;
  version: string;
}

export function createBgRemoverModelService(
  { publishFile }: Pick<Desktop['schemes'], 'publishFile'>,
  cache: ModelAssetCache = modelCaches.background,
) {
  /** Later loads in this run need no network. */
  let prepared: PreparedModel | null = null;

  // Runs the load with the remembered model, or asks the cache for one if there is none or that
  // load fails. An error in the second attempt goes to the caller.
  async function withModel<Answer>(load: (model: PreparedModel) => Promise<Answer>): Promise<Answer | VisionFailure> {
    if (prepared) {
      try {
        // The await is needed: without it, a rejected load would leave this function directly and
        // the catch below would never run.
        return await load(prepared);
      } catch {
        prepared = null; // The file was damaged or deleted, so it is downloaded again.
      }
    }
    const { configured, cached, code, version, files: statuses } = await cache.prepare();
    const file = statuses.model;
    // An unavailable model is returned as a value, not thrown, and nothing is remembered, so the
    // next call asks the cache again.
    if (!configured || !cached || !file?.valid) {
      return { ok: false, code: code ?? 'bg_remover_model_unavailable', error: 'IS-Net model is not available' };
    }
    const found = { path: file.path, address: publishFile(file.path), sha256: file.expectedSha256, version };
    const loaded = await load(found);
    // Remembered only after the load has succeeded, including its hash check, so a file that
    // failed is never kept for later calls.
    prepared = found;
    return loaded;
  }

  function requireHash(actual: string, { sha256 }: PreparedModel): void {
    if (sha256 && actual !== sha256) throw new Error('IS-Net model sha256 mismatch');
  }

  function loadBgRemoverModel(): Promise<LoadedModel<{ bytes: Uint8Array<ArrayBuffer> }> | VisionFailure> {
    return withModel(async (model) => {
      // The hash is taken from the very bytes that are returned, so a change to the file after
      // reading can't slip between them.
      const bytes = new Uint8Array(await files.readFile(model.path));
      requireHash(await sha256Of(bytes), model);
      return { ok: true, version: model.version, bytes };
    });
  }

  function publishBgRemoverModel(): Promise<LoadedModel<{ address: string }> | VisionFailure> {
    return withModel(async (model) => {
      requireHash(await sha256OfFile(model.path), model);
      return { ok: true, version: model.version, address: model.address };
    });
  }

  return {
    loadBgRemoverModel,
    publishBgRemoverModel,
    register(channels: AppChannels): void {
      // Only an exact true selects the address. Any other request, even a malformed one, gets the
      // bytes.
      channels.handle('bg-remover:load-model', (request) =>
        withVisionErrors('bg_remover_model_error', async () =>
          recordOf(request).asAddress === true ? publishBgRemoverModel() : loadBgRemoverModel(),
        ),
      );
    },
  };
}
