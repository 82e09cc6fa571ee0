/** Converts a text-to-image request for "nano-banana-2" to an image edit, because this model runs in that pipeline. */
import { PRODUCTS } from '../../../../shared/ai/featureNameRegistry.ts';
import { firstPresent, isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { cutText } from '../../../../shared/records/texts.ts';
import { type ImageEditContext, type ReferenceImage, readReferenceImage } from '../images/imageEditContext.ts';
import type { RequestAccount } from './requestAccount.ts';
import { referencesOf, type TextToImagePayload } from './textToImagePayload.ts';

/**
 * Limits only the summary for the history. The references for the provider are not cut to this
 * number here.
 */
const SUMMARY_LIMIT = 2;
const REF_PROMPT_MAX_LENGTH = 1000;

/**
 * The result has the shape of an image edit without a source: source, sourceSize, img2imgEdit and
 * teamScope are null. The references are read in full for the provider, while the request policy
 * gets only their summary.
 */
export async function buildNanoBananaTextToImageContext(
  request: object,
  { jobId, tempTaskId, boardId, prompt, providerPrompt, requestedAspectRatio, model }: TextToImagePayload,
  account: RequestAccount,
): Promise<ImageEditContext> {
  const given = referencesOf(recordOf(request));
  const references: ReferenceImage[] = [];
  // Reading one image at a time keeps the references in the order of the request.
  for (const image of given) references.push(await readReferenceImage(image, 'image/jpeg'));
  const referenceImages = buildTextToImageReferenceSummary(given);
  const feature = 'textToImage';
  return {
    jobId,
    tempTaskId,
    boardId,
    prompt,
    providerPrompt,
    requestedAspectRatio,
    account,
    references,
    feature,
    teamScope: null,
    img2imgEdit: null,
    source: null,
    sourceSize: null,
    engineId: model,
    publicEngineName: PRODUCTS.imgCreate,
    requestPolicy: {
      feature,
      imageEditFeature: feature,
      publicLabel: PRODUCTS.imgCreate,
      requestedTier: 'balanced',
      requestedSize: '1K',
      output: { size: '1K', aspectRatio: requestedAspectRatio },
      ...(referenceImages.length > 0 && { referenceImages }),
    },
  };
}

/**
 * Describes the references by their asset ids, so that the request can be restored from the history. Image data is
 * never stored there.
 */
export function buildTextToImageReferenceSummary(references: readonly unknown[]): LooseRecord[] {
  // The cut comes before the filter, so a reference without a usable id still takes up a place. If
  // the first of three has none, the summary holds only the second one, and the third is not moved
  // up.
  return references.slice(0, SUMMARY_LIMIT).flatMap((image, index) => {
    const reference = recordOf(image);
    const { assetId: own, refAssetId, normalizedReferenceAssetId, canonicalReferenceAssetId } = reference;
    const named = firstPresent(own, refAssetId, normalizedReferenceAssetId, canonicalReferenceAssetId);
    const assetId = identityOf(named);
    if (!assetId) return [];
    // A missing order becomes NaN, and the position in the given list is used instead. An order of
    // 2.7 becomes 2, and -3 becomes 0.
    const order = Number(reference.order ?? Number.NaN);
    // The refAssetId, canonical and normalized ids fall back to the chosen assetId, so these three
    // are always filled. The original id has no fallback and disappears if it is unknown.
    const summary = {
      assetId,
      refAssetId: identityOf(refAssetId) ?? assetId,
      originalRefAssetId: identityOf(reference.originalRefAssetId),
      canonicalReferenceAssetId: identityOf(canonicalReferenceAssetId) ?? assetId,
      normalizedReferenceAssetId: identityOf(normalizedReferenceAssetId) ?? assetId,
      role: cut(reference.role, 48) ?? 'reference',
      providerRole: cut(reference.providerRole, 48) ?? 'reference',
      order: Number.isFinite(order) ? Math.max(0, Math.floor(order)) : index,
      mime: cut(reference.mime, 80) ?? cut(reference.mimeType, 80),
      label: cut(reference.label, 80),
      refPrompt: cut(reference.refPrompt, REF_PROMPT_MAX_LENGTH),
      normalized: isRecord(reference.normalized) ? summarizeNormalized(reference.normalized) : null,
    };
    // Fields with null are dropped here, including the result of summarizeNormalized when it found
    // nothing.
    return [withoutGaps(summary)];
  });
}

function summarizeNormalized(normalized: LooseRecord): LooseRecord | null {
  // Keeps only finite numbers above zero. "640" becomes 640, while 0, -5 and "wide" become null
  // and are dropped.
  const side = (value: unknown) => (Number(value) > 0 && Number.isFinite(Number(value)) ? Number(value) : null);
  const summary = withoutGaps({
    kind: cut(normalized.kind, 64),
    width: side(normalized.width),
    height: side(normalized.height),
    maxLongEdge: side(normalized.maxLongEdge),
    mime: cut(normalized.mime, 80) ?? cut(normalized.mimeType, 80),
  });
  // An empty summary becomes null, so that the caller leaves out the whole field instead of
  // storing an empty record.
  return Object.keys(summary).length > 0 ? summary : null;
}

/** Returns null for URLs, because some of them contain the image itself. */
function identityOf(value: unknown): string | null {
  const id = textOf(value);
  // The test covers only the start of the text and ignores case, so "DATA:image/png" is rejected,
  // while an id with "http" further inside stays.
  return id && !/^(?:data|blob|file|https?):/i.test(id) ? id : null;
}

function cut(value: unknown, length: number): string | null {
  // Empty text becomes null, because the callers choose their fallbacks with ??, which would keep
  // an empty string.
  return cutText(textOf(value), length) || null;
}

function withoutGaps(record: LooseRecord): LooseRecord {
  // Only null counts as a gap. Values such as 0 and an empty string stay, which matters for an
  // order of 0.
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== null));
}
