/** Edits an image with GPT Image 2 through fal, with an API key from the caller. */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { firstPresent, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import { extractFalImage, pickFalRequestMetadata } from './falAnswers.ts';
import { type FalEditOptions, resolveFalGptImage2FallbackOptions } from './falOptions.ts';
import {
  buildFalFallbackImageUrls,
  type FalClient,
  type FalUploads,
  fetchRemoteImageAsBase64,
} from './imageTransfer.ts';
import { pickProviderRequestId } from './providerMetadata.ts';
import { buildFalGptImage2FallbackPrompt, type ProviderReference } from './referenceTexts.ts';
import { cleanBase64Data } from './resizePicture.ts';

export const FAL_GPT_IMAGE_2_EDIT_ENDPOINT = 'openai/gpt-image-2/edit';

/**
 * Checking "allowed" narrows the type, so the key and the endpoint can be read only from a plan
 * that permits the call.
 */
export type FallbackPlan =
  { allowed: true; skippedReason: null; apiKey: string; endpoint: string } | { allowed: false; skippedReason: string };

/** Returns how this edit can be repeated with fal after the first provider has failed, or why it can't. */
export function getFalGptImage2FallbackPlan(
  requestPolicy: unknown,
  provider: unknown,
  sourceBase64: unknown,
  falApiKey: string | null | undefined,
): FallbackPlan {
  const { enabled, fallbackAllowed, fallbackSkippedReason } = recordOf(recordOf(requestPolicy).fallbackPolicy);
  // The first check that fails gives the reason, so the order decides what is reported: a request
  // from another provider without a key yields provider_not_supported, not fal_api_key_missing.
  const refused = (skippedReason: string): FallbackPlan => ({ allowed: false, skippedReason });
  if (provider !== 'gemini') return refused('provider_not_supported');
  if (!sourceBase64) return refused('source_image_required');
  if (!enabled) return refused('fallback_disabled');
  // A reason from the policy itself wins: with enabled set and fallbackSkippedReason 'quota' the
  // plan says 'quota', and without that reason 'fallback_blocked'.
  if (!fallbackAllowed) return refused(String(fallbackSkippedReason || 'fallback_blocked'));
  if (!falApiKey) return refused('fal_api_key_missing');
  return { allowed: true, skippedReason: null, apiKey: falApiKey, endpoint: FAL_GPT_IMAGE_2_EDIT_ENDPOINT };
}

export interface GptImageEdit {
  apiKey: string;
  sourceBase64: string;
  sourceMime?: string | null;
  refImages?: readonly ProviderReference[];
  prompt: string;
  resolution?: unknown;
  requestPolicy?: unknown;
}

/**
 * The client and the download are passed in, so a test can run the whole edit without a network.
 */
export function createGptImageEditing({
  fal,
  fetchImage = fetchRemoteImageAsBase64,
}: {
  fal: FalClient;
  fetchImage?: (url: string) => Promise<{ base64: string; mime: string }>;
}) {
  async function callFalGptImage2Fallback(edit: GptImageEdit) {
    const { apiKey, refImages = [], prompt } = edit;
    const endpoint = FAL_GPT_IMAGE_2_EDIT_ENDPOINT;
    // The key is set on the client, as neither the uploads nor the subscribe call takes one. This
    // must therefore come before both.
    fal.config({ credentials: apiKey });
    const options = resolveFalGptImage2FallbackOptions(edit.requestPolicy, edit.resolution);
    // The options decide the size of the uploads and whether a contact sheet is tried. Whether the
    // sheet was really used is known only afterwards, so the prompt has to be built after this
    // step.
    const uploads = await buildFalFallbackImageUrls(fal, {
      ...edit,
      useContactSheet: options.useContactSheet,
      inputResize: { targetLongEdge: options.inputResizeLongEdge },
    });
    const { imageUrls, contactSheet } = uploads;
    // Count only uploaded images, because the prompt refers to them by number.
    const sent = refImages.filter(({ data }) => data);
    const input = {
      prompt: buildFalGptImage2FallbackPrompt({ prompt, refImages: sent, contactSheet }),
      image_urls: imageUrls,
      image_size: options.falImageSize,
      quality: options.quality,
      num_images: 1,
      output_format: 'png',
    };
    console.warn('[render] trying legacy GPT Image 2 edit:', {
      endpoint,
      quality: options.quality,
      imageSize: options.falImageSize,
      requestedSize: options.requestedSize,
      inputResizeLongEdge: options.inputResizeLongEdge,
      imageCount: imageUrls.length,
      contactSheet,
    });

    // Only a rejected subscribe call is described with the fal fields. An error from the uploads
    // above or from the download below reaches the caller as it was thrown.
    const result = await fal.subscribe(endpoint, { input }).catch((error: unknown) => {
      throw describeFailure(error, buildFalGptImage2ProviderOutput(options, { ...uploads, contactSheet: false }));
    });
    const ids = pickFalRequestMetadata(result);
    const image = extractFalImage(result);
    // A completed call without an image counts as a failure. The warning takes the first request
    // id it can find, because the answer itself is dropped here.
    if (!image) {
      const { requestId, request_id, data } = recordOf(result);
      console.warn('[render] legacy GPT Image 2 edit returned no image:', {
        endpoint,
        requestId: firstPresent(requestId, request_id, ids.requestId, ids.falRequestId) ?? null,
        hasResultData: Boolean(data),
      });
      throw new Error('[render] legacy GPT Image 2 edit returned no image');
    }
    // The image is downloaded before anything is returned, so the caller gets base64 data and a
    // type instead of only an address. The ids are spread late and win over an earlier field of
    // the same name.
    return {
      ...(await fetchImage(image.url)),
      provider: 'fal',
      model: endpoint,
      endpoint,
      quality: options.quality,
      imageSize: options.requestedSize,
      falImageSize: options.falImageSize,
      contactSheet,
      ...ids,
      providerOutput: buildFalGptImage2ProviderOutput(options, uploads, image.url),
    };
  }

  return {
    callFalGptImage2Fallback,

    /** Edits one image, optionally with a copy on which the user has drawn. */
    processSimpleGptEdit(input: GptImageEdit | string, annotatedImageBase64?: string | null, prompt = '', apiKey = '') {
      // There are two ways to call this. An object is passed on as it is and the other arguments
      // are ignored; a string is the source image, and the drawing, prompt and key come from the
      // arguments after it.
      if (typeof input !== 'string') return callFalGptImage2Fallback(input);
      const annotated = cleanBase64Data(annotatedImageBase64);
      // The role is what makes the upload step fit the drawing to the size of the source; with
      // another role it would be resized like an ordinary reference.
      const drawing = { mime: 'image/png', role: 'annotated-selection', label: 'annotated_source_regions' };
      return callFalGptImage2Fallback({
        apiKey,
        sourceBase64: cleanBase64Data(input),
        sourceMime: 'image/png',
        refImages: annotated ? [{ data: annotated, ...drawing }] : [],
        prompt,
      });
    },
  };
}

/**
 * Success and failure share this record, so both can be compared field by field; after a failure
 * the address stays null. The size is stored as requested and as sent to fal, which can differ:
 * '4K' may be sent as 'auto', and then aspectPolicy says that the shape follows the resized input.
 */
export function buildFalGptImage2ProviderOutput(
  options: FalEditOptions,
  { contactSheet, resizeSummary }: Pick<FalUploads, 'contactSheet' | 'resizeSummary'>,
  providerImageUrl: string | null = null,
): LooseRecord {
  const { requestedSize, falImageSize, quality, inputResizeLongEdge } = options;
  return {
    providerImageUrl,
    imageSize: requestedSize,
    falImageSize,
    quality,
    contactSheet,
    aspectPolicy: falImageSize === 'auto' ? 'fal_auto_from_resized_input' : 'fal_custom_image_size',
    requestedImageSize: requestedSize,
    falRequestedImageSize: falImageSize,
    inputResizeLongEdge,
    inputResize: resizeSummary,
  };
}

/** Returns the same error with the stored data about the call. */
function describeFailure(thrown: unknown, providerOutput: LooseRecord): Error {
  // An Error keeps its identity and stack. Anything else is wrapped, and its own fields are copied
  // over so that the status and data can still be read below.
  const error = thrown instanceof Error ? thrown : Object.assign(new Error(messageOf(thrown)), recordOf(thrown));
  const endpoint = FAL_GPT_IMAGE_2_EDIT_ENDPOINT;
  const given = error as Error & Record<string, unknown>;
  const found = pickProviderRequestId(error);
  const status = given.status || given.code || null;
  const hasResultData = isRecord(given.data) || Boolean(given.data);
  // An id already on the error wins over one found by searching it.
  const requestId = given.requestId || found;
  console.warn('[render] legacy GPT Image 2 edit subscribe failed:', {
    endpoint,
    requestId,
    hasResultData,
    status,
    message: error.message,
  });
  // These fields are written onto the error itself. The actual provider, model and endpoint tell
  // the caller that this failure belongs to the fal call and not to the provider tried before it.
  return Object.assign(error, {
    requestId,
    falRequestId: given.falRequestId || found,
    actualProvider: 'fal',
    actualModel: endpoint,
    actualEndpoint: endpoint,
    providerOutput: { endpoint, hasResultData, status, ...providerOutput },
  });
}
