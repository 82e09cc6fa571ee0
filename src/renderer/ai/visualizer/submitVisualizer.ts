/** Lets the AI render the new materials. It receives the region around them, with the preview as a guide. */
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { readPictureFile } from '../../board/nodes/picture/readPicture.ts';
import { gptPolicy, isGpt, qualityPolicy, readEditQuality } from '../tools/quality.ts';
import { pictureData, type Restore, requireSource, type SubmitTool, type ToolRequest } from '../tools/tool.ts';
import { visualizerPrompt } from './request/materialPrompt.ts';
import { readPlan } from './surfaces.ts';

/** The stored pictures of a request, which are needed to repeat it. */
export const REGION_IMAGES = [
  { key: 'preview', label: 'material_visualizer_preview_roi', role: 'material-preview' },
  { key: 'mask', label: 'material_visualizer_mask_roi', role: 'material-mask' },
  { key: 'original', label: 'original_roi', role: 'reference' },
  { key: 'compositeMask', label: 'material_visualizer_composite_mask_source_rect', role: 'material-composite-mask' },
] as const;

/**
 * The source picture, the region pictures and the prompt are gathered before `render:submit` is
 * invoked, so a picture that can't be read stops the request. The complete `settings` travel along
 * in `img2imgEdit`, where `restoreVisualizer` finds them again.
 */
export const submitVisualizer: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const quality = readEditQuality(settings);
  const { clientRoi, outputSize } = recordOf(settings.region);
  const { data: sourceBase64, mime: sourceMime } = await pictureData(assets, assetId, 4096);
  const facts = { feature: 'material-visualizer', domain: 'interior', imageEditDomain: 'interior' };
  const sent = sizeOf(recordOf(clientRoi).providerSize);
  // Only the GPT policy depends on the size of the region that is sent.
  const policy: LooseRecord = isGpt(quality) ? gptPolicy(quality, sent, sent) : qualityPolicy(quality);
  // `readPlan` returns a floor without a material if no surface was saved. The filter drops it,
  // along with other surfaces that have nothing to render.
  const prompt = visualizerPrompt(readPlan(settings).surfaces.filter(({ material }) => material));
  // `request` is spread first, so the fields below replace those of the same name.
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64,
    sourceMime,
    provider: textOf(policy.requestedProvider),
    ...(isGpt(quality) && { model: quality.tier }),
    prompt,
    resolution: quality.size,
    quality: quality.tier,
    refImages: await readRegionImages(settings, assets),
    img2imgEdit: { ...facts, engineTier: quality.tier, output: policy.output, basePrompt: prompt, settings },
    requestPolicy: { ...facts, ...policy, materialVisualizer: { version: 1, clientRoi, outputSize } },
  });
};

/**
 * A missing side becomes NaN instead of 0, because `Number(undefined)` is NaN.
 */
function sizeOf(value: unknown): Size {
  const { width, height } = recordOf(value);
  return { width: Number(width), height: Number(height) };
}

/**
 * The result has the order of `REGION_IMAGES`, however the saved images are sorted, because each
 * one is looked up by its key. The files are read in parallel, and a single failure rejects the
 * whole list.
 */
async function readRegionImages(settings: PlainRecord, assets: ToolRequest['assets']) {
  const images = listOf(recordOf(settings.region).images).map(recordOf);
  return Promise.all(
    REGION_IMAGES.map(async ({ key, label, role }) => {
      const file = await readPictureFile(assets, textOf(images.find((image) => image.key === key)?.assetId));
      const data = new Uint8Array(await file.arrayBuffer()).toBase64();
      return { label, role, data, mime: file.type || 'image/png' };
    }),
  );
}

/** Entries of older versions only contain the text and the size. */
export const restoreVisualizer: Restore = ({ options }) => {
  // Settings stored directly in the options take precedence over the copy in `img2imgEdit`.
  // Without `surfaces` in them, only the tier and the output size are restored.
  const edit = recordOf(options.img2imgEdit);
  const settings = recordOf(options.settings ?? edit.settings);
  if (settings.surfaces) return settings as PlainRecord;
  return { tier: textOf(edit.engineTier), size: textOf(recordOf(edit.output).size) };
};
