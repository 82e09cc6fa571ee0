/** The channels on which windows ask about AI jobs. */
import { createJobAcknowledgement } from './jobAcknowledgement.ts';
import { createJobCancellation } from './jobCancellation.ts';
import { createJobList } from './jobList.ts';

export { materializationProofs } from './materializationProofs.ts';

export const handleJobList = createJobList();
export const handleJobCancel = createJobCancellation();
/**
 * Called without arguments, both handlers get the same default host, so the second can resolve the
 * proof tokens that the first has issued.
 */
export const { handleJobIssueMaterializationProof, handleJobUpdateLifecycle } = createJobAcknowledgement();
