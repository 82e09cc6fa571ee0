/** Creates a material from a part of a picture, or makes a whole picture seamless. */
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import type { CropMetadata } from '../../../shared/channels/ai.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import { pixelsOf, type Region, readRegion, WHOLE_PICTURE } from '../../board/stage/region.ts';
import { draftMarkerOf } from '../../project/pictures/draftMarker.ts';
import { loadImage } from '../board/pictureFacts.ts';
import { type Restore, refusalOf, requireSource, SOURCE_MISSING, type SubmitTool } from './tool.ts';

/** The maximum size of the source. A larger one would not improve the result. */
const TEXTURE_SIDE = 2048;
/** This resolution is enough to distinguish oak from walnut. */
const ANALYSIS_SIDE = 1024;
const JPEG_QUALITY = 0.92;

export const submitTexture: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const picture = await sourcePicture(assets, assetId);
  const region = readRegion(settings.region) ?? WHOLE_PICTURE;
  const selected = cut(picture, region, TEXTURE_SIDE);
  const analysis = cut(picture, region, ANALYSIS_SIDE);
  const context = cut(picture, WHOLE_PICTURE, ANALYSIS_SIDE);
  const asked = {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    featureVariant: 'get_texture',
    draftReferenceMarker: draftMarkerOf(request.boardId, 'texture_extract', request.jobId),
    selectedCropBase64: selected.base64,
    selectedCropMime: MIME,
    selectedCropMetadata: selected.metadata,
    analysisCropBase64: analysis.base64,
    analysisCropMime: MIME,
    analysisCropMetadata: analysis.metadata,
    analysisContextBase64: context.base64,
    analysisContextMime: MIME,
    analysisContextMetadata: context.metadata,
    imageNaturalSize: sizeOf(picture),
  };
  return invoke('texture:submit', asked).catch(refusalOf);
};

export const submitSeamless: SubmitTool = async ({ request, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const picture = await sourcePicture(assets, assetId);
  const whole = cut(picture, WHOLE_PICTURE, TEXTURE_SIDE);
  const analysis = cut(picture, WHOLE_PICTURE, ANALYSIS_SIDE);
  const asked = {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    draftReferenceMarker: draftMarkerOf(request.boardId, 'seamless_texture', request.jobId),
    selectedCropBase64: whole.base64,
    selectedCropMime: MIME,
    selectedCropMetadata: whole.metadata,
    analysisCropBase64: analysis.base64,
    analysisCropMime: MIME,
    analysisCropMetadata: analysis.metadata,
    imageNaturalSize: sizeOf(picture),
  };
  return invoke('seamless-texture:submit', asked).catch(refusalOf);
};

/** Entries of a team store the same values in other fields. */
export const restoreTexture: Restore = ({ options }) => {
  const { selection } = recordOf(options.textureRestore);
  const rect = recordOf(recordOf(selection).originalSelectionRect ?? recordOf(options.selectedCropMetadata).sourceRect);
  const size = recordOf(options.sourceDimensions ?? options.source);
  const [width, height] = [Number(size.width), Number(size.height)];
  const region = readRegion({
    x: Number(rect.x) / width,
    y: Number(rect.y) / height,
    width: Number(rect.width) / width,
    height: Number(rect.height) / height,
  });
  const settings: PlainRecord = region ? { region } : {};
  return settings;
};

const MIME = 'image/jpeg';

async function sourcePicture(assets: ReadableAssets, assetId: string): Promise<HTMLImageElement> {
  try {
    return await loadImage((await assets.loadAsset(assetId, 4096)) ?? '');
  } catch (cause) {
    throw codedError(SOURCE_MISSING, { cause });
  }
}

function cut(picture: HTMLImageElement, region: Region, longestSide: number) {
  const from = pixelsOf(region, sizeOf(picture));
  const scale = Math.min(1, longestSide / Math.max(from.width, from.height));
  const [width, height] = [from.width, from.height].map((side) => Math.max(1, Math.round(side * scale))) as [
    number,
    number,
  ];
  const surface = document.createElement('canvas');
  Object.assign(surface, { width, height });
  const pen = surface.getContext('2d');
  if (!pen) throw codedError(SOURCE_MISSING);
  // The picture is sent as JPEG, which does not support transparency.
  pen.fillStyle = '#ffffff';
  pen.fillRect(0, 0, width, height);
  pen.drawImage(picture, from.x, from.y, from.width, from.height, 0, 0, width, height);
  const address = surface.toDataURL(MIME, JPEG_QUALITY);
  const metadata: CropMetadata = { outputSize: { width, height }, sourceRect: from };
  return { base64: address.slice(address.indexOf(',') + 1), metadata };
}

function sizeOf({ naturalWidth: width, naturalHeight: height }: HTMLImageElement): Size {
  return { width, height };
}
