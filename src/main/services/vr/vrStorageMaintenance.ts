import { messageOf } from '../../../shared/errors/codedError.ts';
import { requireVrAccountContext } from './account/vrAccountScope.ts';
import { enqueueVrProjectMutation } from './account/vrProjectMutationQueue.ts';
import type { VrLocalAssetGc } from './assets/vrLocalAssetGcService.ts';

/** Cleans up an account's VR folder once per run, before its first tour is opened. */
export function createVrStorageMaintenance(gc: Pick<VrLocalAssetGc, 'runStartupVrLocalAssetGcExclusive'>) {
  const runs = new Map<string, Promise<void>>();

  async function run(): Promise<void> {
    try {
      const { deletedCount, failures } = await enqueueVrProjectMutation(gc.runStartupVrLocalAssetGcExclusive);
      if (deletedCount > 0) console.log('[vr] unused assets removed:', deletedCount);
      if (failures.length > 0) console.warn('[vr] unused assets that could not be removed:', failures);
    } catch (error) {
      // Ignore the error: only disk space is affected, and the next start tries again.
      console.warn('[vr] storage cleanup failed:', messageOf(error));
    }
  }

  return async (): Promise<void> => {
    const { storageKey } = requireVrAccountContext();
    const running = runs.get(storageKey) ?? run();
    runs.set(storageKey, running);
    await running;
  };
}
