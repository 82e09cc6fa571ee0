/** Builds a request that edits an image with Gemini. */
import { describeRenderReferenceImage, type ProviderReference } from './referenceTexts.ts';
import { buildGeminiImageConfig } from './renderConfig.ts';
import { cleanBase64Data } from './resizePicture.ts';

const DEFAULT_MODEL = 'gemini-3.1-flash-image';

export interface GeminiEdit {
  sourceBase64: unknown;
  sourceMime?: string | null;
  refImages?: readonly ProviderReference[];
  prompt?: string | null;
}

export type GeminiPart = { text: string } | { inlineData: { mimeType: string; data: string } };

export const stripBase64DataUrl = cleanBase64Data;

/**
 * Gemini gets the prompt first, then a text naming the source directly before its picture, then a
 * text and a picture for each reference, so that each description stands next to what it
 * describes. A mask for analysis returns an empty list, which flatMap drops, but it still uses up
 * its index: with a mask first, the next image is described as reference_2.
 */
export function buildGeminiEditParts({ sourceBase64, sourceMime, refImages = [], prompt }: GeminiEdit): GeminiPart[] {
  return [
    { text: prompt ?? '' },
    {
      text: 'Attached image: source_image. This is the mandatory base image. Preserve its camera, layout, geometry, and unedited areas; do not create a new unrelated scene.',
    },
    pictureOf(sourceBase64, sourceMime),
    ...refImages.flatMap((image, index) =>
      image.role === 'analysis-edit-mask'
        ? []
        : [{ text: describeRenderReferenceImage(image, index) }, pictureOf(image.data, image.mime)],
    ),
  ];
}

/**
 * An empty type counts as missing here, and a data URL loses its prefix, because the type travels
 * in its own field.
 */
function pictureOf(data: unknown, mime: string | null | undefined): GeminiPart {
  return { inlineData: { mimeType: mime || 'image/png', data: stripBase64DataUrl(data) } };
}

export function buildGeminiEditPayload(
  edit: GeminiEdit & {
    model?: string | null;
    resolution?: unknown;
    sourceAspectRatio?: unknown;
    forceAspectRatio?: boolean;
    allowProAspectRatio?: boolean;
  },
) {
  const { resolution, sourceAspectRatio, forceAspectRatio, allowProAspectRatio } = edit;
  // The resolved name goes into the config, the request and the metadata, so the three can't
  // disagree.
  const model = edit.model || DEFAULT_MODEL;
  // Only a literal true turns these two flags on.
  const geminiConfig = buildGeminiImageConfig({
    model,
    resolution,
    sourceAspectRatio,
    forceAspectRatio: forceAspectRatio === true,
    allowProAspectRatio: allowProAspectRatio === true,
  });
  return {
    request: { model, contents: [{ role: 'user', parts: buildGeminiEditParts(edit) }], config: geminiConfig.config },
    metadata: { renderModel: model, geminiConfig },
  };
}
