/** Sends edits with a text prompt, and edits that redraw or extend a part of the picture. */
import { withGlobalConstraints } from '../../../shared/ai/editVocabulary.ts';
import { IMAGE_EDIT_FEATURE_IMG_EDIT } from '../../../shared/ai/imageEditFeaturePolicy.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import {
  buildDetailEditPrompt,
  globalReferenceLabel,
  globalReferencePromptLines,
  manualMaskLabel,
  referenceInstruction,
  requestReferenceLabel,
} from '../../ai/regions/request/editPrompt.ts';
import { attachManualEditMasks } from '../../ai/regions/request/manualEditMasks.ts';
import { editPolicy, isGpt, type Quality } from '../../ai/tools/quality.ts';
import {
  type PictureData,
  pictureData,
  requireSource,
  SOURCE_MISSING,
  type SubmitTool,
  type ToolRequest,
} from '../../ai/tools/tool.ts';
import type { PictureSize } from '../../board/assets/boardAssets.ts';
import { type ReadableAssets, readPicture, readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { createCanvas, penOf } from '../document/surfaces.ts';
import { extendedCanvas, type Margins } from '../focusExtend/frame.ts';
import { type EditRequest, readFocusExtendSettings, readImageEditSettings } from './imageEditSettings.ts';
import { directProviderFallbackPolicy } from './imageModelFallback.ts';

const FEATURE = IMAGE_EDIT_FEATURE_IMG_EDIT;
/**
 * With this strategy, the main process only adds transparent borders, because the picture already has the right shape.
 */
const FOCUS_EXTEND_PREPARATION = { strategy: 'focus-extend-transparent-64-padding-v1' };
const REFERENCE_SIDE = 1024;
/** The source is not sent larger than the model can use for this output size. */
const SOURCE_SIDES: Readonly<Record<string, PictureSize>> = { '1K': 2048, '2K': 2048, '4K': 4096 };

export const submitImageEdit: SubmitTool = async (run) => {
  const edit = readImageEditSettings(run.settings);
  const { requests, references, width, height } = edit;
  const prompt = buildDetailEditPrompt({
    basePrompt: wholePicturePrompt(requests),
    requests: requests.flatMap((request, index) =>
      request.maskAssetId
        ? [
            {
              id: request.id,
              label: '',
              prompt: request.prompt,
              item: null,
              maskLabel: manualMaskLabel(index + 1),
              referenceLabel: request.reference && requestReferenceLabel(index + 1),
            },
          ]
        : [],
    ),
    items: [],
    globalReferences: globalReferencePromptLines(references),
  });
  return send(run, {
    quality: edit,
    prompt,
    size: { width, height },
    masks: await manualEditMasks(run.assets, requests),
    references: [
      ...(await requestReferenceImages(run.assets, requests)),
      ...(await Promise.all(
        references.map(async ({ assetId, label }, index) => ({
          ...(await referenceImage(run.assets, assetId)),
          role: 'global-reference',
          label: globalReferenceLabel(label, index),
        })),
      )),
    ],
    edit: {
      // The history shows this text as the user's request.
      basePrompt: requests.flatMap((request) => request.prompt.trim() || []).join('\n'),
      editRequests: requests,
      references,
    },
    policy: {},
  });
};

/** Requests without a mask are for the whole picture. */
export function wholePicturePrompt(requests: readonly EditRequest[]): string {
  const lines = requests.flatMap(({ prompt, maskAssetId, reference }, index) =>
    maskAssetId ? [] : [prompt, reference && referenceInstruction(requestReferenceLabel(index + 1))],
  );
  return lines.filter(Boolean).join('\n');
}

const FOCUS_PROMPT =
  'Redraw this part of a photograph with more detail. Keep its composition, perspective, light and colors, so that it fits into the photograph again.';
const EXTEND_PROMPT =
  'Fill the transparent margins around the photograph. Continue its room, perspective, light and materials seamlessly, and keep the photograph itself as it is.';

const SUBJECT_LABEL = manualMaskLabel(1);
const FOCUS_SUBJECT_PROMPT = `Redraw only the subject, which is the white area of the mask "${SUBJECT_LABEL}". Keep everything around it.`;
const EXTEND_SUBJECT_PROMPT = `Keep the subject, which is the white area of the mask "${SUBJECT_LABEL}", complete and exactly as it is.`;

/** The settings keep the whole source, so that they can be changed later. Only the part inside the frame is sent. */
export const submitFocusExtend: SubmitTool = async (run) => {
  const { mode, prompt, dimensions, sourceRect, margins, subjectAssetId, ...quality } = readFocusExtendSettings(
    run.settings,
  );
  const { assetId } = requireSource(run);
  const frame = frameOf(dimensions, sourceRect, margins);
  const framed = { dimensions, frame };
  const words = [
    mode === 'focus' ? FOCUS_PROMPT : EXTEND_PROMPT,
    subjectAssetId && (mode === 'focus' ? FOCUS_SUBJECT_PROMPT : EXTEND_SUBJECT_PROMPT),
    prompt.trim(),
  ];
  return send(run, {
    quality,
    size: frame,
    picture: sourceRect || margins ? await framedPicture(run.assets, assetId, framed, quality) : undefined,
    prompt: withGlobalConstraints(words.filter(Boolean).join('\n\n')),
    masks: subjectAssetId
      ? [
          {
            ...(await framedPicture(run.assets, subjectAssetId, { ...framed, around: 'black' }, quality)),
            role: 'manual-edit-mask',
            label: SUBJECT_LABEL,
            requestId: 'subject',
            requestIndex: 1,
            regionIds: ['subject'],
          },
        ]
      : [],
    references: [],
    edit: { basePrompt: prompt.trim(), focusExtendMode: mode },
    policy: { focusExtendMode: mode, providerInputPreparation: FOCUS_EXTEND_PREPARATION },
  });
};

/** Returns the part of the picture that the model sees, in pixels of the source. */
function frameOf({ width, height }: Size, sourceRect: Rect | null, margins: Partial<Margins> | null): Rect {
  const canvas = extendedCanvas(width, height, margins ?? {});
  if (sourceRect || !canvas) return sourceRect ?? { x: 0, y: 0, width, height };
  return { x: -canvas.offsetX, y: -canvas.offsetY, width: canvas.width, height: canvas.height };
}

async function framedPicture(
  assets: ReadableAssets,
  assetId: string,
  { dimensions, frame, around }: { dimensions: Size; frame: Rect; around?: string },
  { size }: Quality,
): Promise<PictureData> {
  const image = await readPicture(assets, assetId).catch((cause) => {
    throw codedError(SOURCE_MISSING, { cause });
  });
  const scale = Math.min(1, (SOURCE_SIDES[size] ?? 2048) / Math.max(frame.width, frame.height));
  const canvas = createCanvas(frame.width * scale, frame.height * scale);
  const pen = penOf(canvas);
  pen.imageSmoothingQuality = 'high';
  if (around) {
    pen.fillStyle = around;
    pen.fillRect(0, 0, canvas.width, canvas.height);
  }
  pen.scale(scale, scale);
  // The area outside the picture stays transparent. The model fills it.
  pen.drawImage(image, -frame.x, -frame.y, dimensions.width, dimensions.height);
  image.close();
  const file = await canvas.convertToBlob({ type: 'image/png' });
  return { data: new Uint8Array(await file.arrayBuffer()).toBase64(), mime: 'image/png' };
}

interface Edit {
  quality: Quality;
  prompt: string;
  /** Replaces the stored source picture. */
  picture?: PictureData | undefined;
  size: Size;
  masks: readonly LooseRecord[];
  references: readonly LooseRecord[];
  /** Saved in the server's history, and read when the result is reopened. */
  edit: LooseRecord;
  policy: LooseRecord;
}

async function send({ request, source, settings, assets, invoke }: ToolRequest, parts: Edit) {
  const { quality, prompt, size, masks, references, edit, policy } = parts;
  const { nodeId, assetId } = requireSource({ source });
  const picture = parts.picture ?? (await pictureData(assets, assetId, SOURCE_SIDES[quality.size] ?? 2048));
  const requestPolicy: LooseRecord = {
    feature: FEATURE,
    ...editPolicy(quality, size, { isPadded: false }),
    fallbackPolicy: directProviderFallbackPolicy(quality),
    ...policy,
  };
  const prepared = await invoke('detail-edit:prepare-provider-input', {
    sourceData: picture.data,
    sourceMime: picture.mime,
    extraImages: masks,
    requestPolicy,
  });
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64: textOf(prepared.sourceData),
    sourceMime: textOf(prepared.sourceMime),
    provider: textOf(requestPolicy.requestedProvider),
    ...(isGpt(quality) && { model: quality.tier }),
    prompt,
    resolution: quality.size,
    quality: quality.tier,
    refImages: [...listOf(prepared.extraImages).map(recordOf), ...references],
    ...attachManualEditMasks(
      {
        img2imgEdit: {
          feature: FEATURE,
          engineTier: quality.tier,
          output: { size: quality.size },
          settings,
          ...edit,
        },
        requestPolicy: { ...requestPolicy, providerInputPadding: recordOf(prepared.paddingMetadata) },
      },
      masks,
    ),
  });
}

/** Masks are numbered like their requests, even if some requests have no mask. */
async function manualEditMasks(assets: ReadableAssets, requests: readonly EditRequest[]): Promise<LooseRecord[]> {
  const masks = await Promise.all(
    requests.map(async ({ id, maskAssetId }, index) => {
      if (!maskAssetId) return null;
      // The original file is read, because a smaller copy could have gray edges or be a JPEG.
      const file = await readPictureFile(assets, maskAssetId).catch((cause) => {
        throw codedError(SOURCE_MISSING, { cause });
      });
      return {
        role: 'manual-edit-mask',
        label: manualMaskLabel(index + 1),
        requestId: id,
        requestIndex: index + 1,
        regionIds: [id],
        data: new Uint8Array(await file.arrayBuffer()).toBase64(),
        mime: 'image/png',
      };
    }),
  );
  return masks.filter((mask) => mask !== null);
}

async function requestReferenceImages(
  assets: ReadableAssets,
  requests: readonly EditRequest[],
): Promise<LooseRecord[]> {
  const images = await Promise.all(
    requests.map(async ({ id, reference }, index) =>
      reference
        ? {
            ...(await referenceImage(assets, reference.assetId)),
            role: 'request-reference',
            label: requestReferenceLabel(index + 1),
            requestId: id,
            requestIndex: index + 1,
            requestLabel: `Area ${index + 1}`,
          }
        : null,
    ),
  );
  return images.filter((image) => image !== null);
}

async function referenceImage(assets: ReadableAssets, assetId: string) {
  return { ...(await pictureData(assets, assetId, REFERENCE_SIDE)), refAssetId: assetId, originalRefAssetId: assetId };
}
