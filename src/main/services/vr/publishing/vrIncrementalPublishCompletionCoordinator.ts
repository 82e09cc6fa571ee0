/**
 * Completes one publication: the uploads, and then the request that publishes the new page. Its ids are stored before
 * it is sent, so that after a lost answer exactly the same request is repeated.
 */
import type { VrPublishProgress } from '../../../../shared/channels/vrBuilder.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { retryWhenUncertain } from '../../../../shared/errors/uncertainFailure.ts';
import {
  type CoordinatorParts,
  createVrIncrementalPublishCoordinator,
  throwIfCancelled,
  type VrIncrementalCoordinatorInput,
} from './vrIncrementalPublishCoordinator.ts';
import type { VrIncrementalCompleteResult } from './vrIncrementalPublishServerClient.ts';

export function createVrIncrementalPublishCompletionCoordinator(parts: CoordinatorParts) {
  const { journal, serverClient, assertCurrent } = parts;
  const uploads = createVrIncrementalPublishCoordinator(parts);

  return Object.freeze({
    async run(
      input: VrIncrementalCoordinatorInput,
      report: (progress: VrPublishProgress) => void,
    ): Promise<VrIncrementalCompleteResult> {
      const { record, contentPlan, releaseCapability, expectedAccountScope } = input;
      const { clientRequestId, slug } = record;
      let completion = await journal.loadCompletion(record);
      if (completion) report({ stage: 'finalizing', completed: 0, total: 0, percent: 95 });
      else {
        const { operationId, targetCount: total } = await uploads.run(input, report);
        report({ stage: 'finalizing', completed: total, total, percent: 95 });
        throwIfCancelled(input);
        completion = await journal.beginCompletion({ ...record, operationId });
      }
      const { operationId, verificationRequestId, finalizeRequestId } = completion;
      const request = {
        clientRequestId,
        operationId,
        verificationRequestId,
        finalizeRequestId,
        releaseCapability,
        slug,
        expectedAccountScope,
      };
      const result = await retryWhenUncertain(() => serverClient.complete(request), {
        checkScope: () => assertCurrent(expectedAccountScope),
      });
      if (result.assetReferenceCount !== contentPlan.manifest.objectCount - 1) {
        throw codedError('vr_incremental_completion_result_invalid');
      }
      return result;
    },
  });
}
