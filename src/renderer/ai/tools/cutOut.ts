/** Takes away everything but the subject. */
import { requireSource, type SubmitTool } from './tool.ts';

export const submitCutOut: SubmitTool = async ({ request, source, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  return invoke('bg-remove:submit', { ...request, sourceAssetId: assetId, sourceNodeId: nodeId });
};
