/**
 * Removes the background around the subject. This runs in the window, so it costs nothing. The server is only used for
 * teams and after a failure.
 */
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { pngWithinStorageLimit } from '../../board/nodes/picture/withinStorageLimit.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { aiJobs } from '../run/jobs.ts';
import { VISION_MODEL_UNAVAILABLE } from '../vision/modelProgress.ts';
import { removeBackgroundLocally } from '../vision/removeBackground.ts';
import { requireSource, type SubmitTool } from './tool.ts';

export const submitCutOut: SubmitTool = async ({ request, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const sent = { ...request, sourceAssetId: assetId, sourceNodeId: nodeId };
  // For teams, the server must run the job, because it only adds its own jobs to the team's history.
  if (request.teamScope) return invoke('bg-remove:submit', sent);
  const { jobId } = request;
  let result: Blob;
  try {
    result = await removeBackgroundLocally(await readPictureFile(assets, assetId), {
      onModelProgress: ({ loaded, total }) =>
        aiJobs.noteWindowWork(jobId, 'modelDownload', Math.round((loaded / total) * 100)),
      onModelReady: () => aiJobs.noteWindowWork(jobId, 'working'),
    });
  } catch (error) {
    console.warn('[ai] the background could not be removed on this computer:', messageOf(error));
    if (codeOf(error) === VISION_MODEL_UNAVAILABLE) addToast({ message: textOf('tools:ai.cutOutOnServer') });
    return invoke('bg-remove:submit', sent);
  }
  const resultBytes = new Uint8Array(await (await pngWithinStorageLimit(result)).arrayBuffer());
  const answer = await invoke('bg-remove:store-result', { ...sent, resultBytes });
  return answer.success ? { success: true, jobId, status: 'success', serverBacked: true } : answer;
};
