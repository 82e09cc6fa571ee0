/** Enlarges a picture, or only sharpens it. */
import { normalizeUpscaleOptionId } from '../../../shared/ai/upscalePolicy.ts';
import { firstText, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { pictureData, type Restore, requireSource, type SubmitTool } from './tool.ts';

export const submitUpscale: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const { optionId, width, height } = recordOf(settings);
  // For a second attempt, if the server can't read the stored picture.
  const picture = await pictureData(assets, assetId, 4096).catch(() => null);
  return invoke('upscale:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    ...(picture && { sourceDataUrl: `data:${picture.mime};base64,${picture.data}`, sourceMime: picture.mime }),
    modelId: 'seedvr',
    optionId: textOf(optionId),
    dimensions: { width: Number(width), height: Number(height) },
  });
};

/** Older entries of the history contain the size in the summary of their request. */
export const restoreUpscale: Restore = ({ options }) => {
  const request = recordOf(options.request ?? options.requestSummary);
  const upscaler = recordOf(request.upscaler ?? options.upscaler);
  return { optionId: normalizeUpscaleOptionId(firstText(options.optionId, request.optionId, upscaler.optionId)) };
};
