/** Enlarges a picture, or only sharpens it. */
import { normalizeUpscaleOptionId } from '../../../shared/ai/upscalePolicy.ts';
import { firstText, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { drawPicture } from '../../board/nodes/picture/drawPicture.ts';
import { type ReadableAssets, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { type PictureData, pictureData, type Restore, requireSource, type SubmitTool } from './tool.ts';

const LARGEST_COPY = 4096;

export const submitUpscale: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const { optionId, width, height } = recordOf(settings);
  // For a second attempt, if the server can't read the stored picture.
  const isLarge = Math.max(Number(width), Number(height)) > LARGEST_COPY;
  const picture = await (isLarge ? wholePictureData : pictureData)(assets, assetId, LARGEST_COPY).catch(() => null);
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

/**
 * Encodes the picture again in its full size, because a smaller copy would become a smaller result. The unchanged file
 * would get the id of the stored picture, and then there is no second attempt.
 */
async function wholePictureData(assets: ReadableAssets, assetId: string): Promise<PictureData> {
  const file = await readPictureFile(assets, assetId);
  const image = await createImageBitmap(file);
  const surface = drawPicture(image, 0);
  image.close();
  // Encoding WebP takes seconds, but other files than JPEG can be transparent.
  const type = file.type === 'image/jpeg' ? file.type : 'image/webp';
  const copy = await surface.convertToBlob({ type, quality: 0.92 });
  return { data: new Uint8Array(await copy.arrayBuffer()).toBase64(), mime: copy.type };
}

/** Older entries of the history contain the size in the summary of their request. */
export const restoreUpscale: Restore = ({ options }) => {
  const request = recordOf(options.request ?? options.requestSummary);
  const upscaler = recordOf(request.upscaler ?? options.upscaler);
  return { optionId: normalizeUpscaleOptionId(firstText(options.optionId, request.optionId, upscaler.optionId)) };
};
