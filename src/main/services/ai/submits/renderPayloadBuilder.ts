/** Converts a window's "render:submit" request to the context that the preparers and the bridge use. */
import { getProductName, PRODUCTS, productForFeatureDomain } from '../../../../shared/ai/featureNameRegistry.ts';
import {
  formatImageEditPublicLabel,
  resolveImageEditFeature,
  TEAM_IMAGE_EDIT_FEATURES,
} from '../../../../shared/ai/imageEditFeaturePolicy.ts';
import type { RenderRequest } from '../../../../shared/channels/ai.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import {
  filledTextsOf,
  firstPresent,
  isRecord,
  type LooseRecord,
  recordOf,
} from '../../../../shared/records/looseValues.ts';
import { type ImageEditContext, type ReferenceImage, readReferenceImage } from '../images/imageEditContext.ts';
import { orientedSizeOf } from '../images/pictures.ts';
import { pictureBytes } from '../images/serverReadableAssets.ts';
import type { RequestAccount } from './requestAccount.ts';
import { hasValidScope } from './teamRequest.ts';

/** These images are not sent to the server. They only show the result of an analysis in the window. */
const WINDOW_ONLY_ROLE = 'analysis-edit-mask';

/** Throws if the request is invalid or contradicts itself. */
export async function buildRenderContext(request: RenderRequest, account: RequestAccount): Promise<ImageEditContext> {
  if (!hasValidScope(request, account.userId)) throw codedError('team_ai_scope_invalid');
  const { sourceBase64, sourceAssetId, sourceNodeId, sourceMime, teamScope = null, model, provider } = request;
  // All three are needed: the image data, its asset id and its node. An asset id alone is not
  // enough.
  if (!sourceBase64 || !sourceAssetId || !sourceNodeId) throw codedError('img2img_source_required');
  const img2imgEdit = isRecord(request.img2imgEdit) ? request.img2imgEdit : null;
  // The feature in the request policy has precedence over the one in img2imgEdit.
  const namedFeature = firstPresent(recordOf(request.requestPolicy).feature, img2imgEdit?.feature);
  // A team request that names no feature is refused too, because String turns undefined into a
  // text that is not a listed feature.
  if (teamScope && !TEAM_IMAGE_EDIT_FEATURES.includes(String(namedFeature))) {
    throw codedError('team_img_edit_model_unsupported');
  }
  const references = await readReferences(request);
  // The two mask flags come after the spread, so that the window's own values can't override them.
  // The first follows from the references that were actually read. The second is always false,
  // because readReferences skips the analysis masks.
  const requestPolicy: LooseRecord = {
    ...recordOf(request.requestPolicy),
    attachedManualRegionMask: references.some(({ role }) => role === 'manual-edit-mask'),
    attachedAnalysisRegionMask: false,
  };
  const source = await pictureBytes(sourceBase64);
  // References and source were read asynchronously, so the account is checked again before the
  // context is put together.
  account.assertCurrent();
  // Uses the policy with the corrected mask flags, not the one from the request, to resolve the
  // feature.
  const parts = { requestPolicy, img2imgEdit };
  // Tier and size are looked up from the most specific place to the most general: first the
  // policy, then img2imgEdit, and last the plain fields of the request.
  return {
    ...filledTextsOf(request, 'jobId', 'tempTaskId', 'boardId', 'sourceAssetId', 'sourceNodeId', 'sourceMime'),
    account,
    teamScope,
    model,
    provider,
    requestPolicy,
    img2imgEdit,
    references,
    source,
    prompt: request.prompt,
    engineId: request.engineId,
    feature: resolveImageEditFeature(parts),
    publicEngineName: publicEngineNameOf(requestPolicy, img2imgEdit, request.engineName),
    preparedSourceMime: request.preparedSourceMime || sourceMime,
    sourceSize: source && (await orientedSizeOf(source)),
    requestedProvider: firstPresent(requestPolicy.requestedProvider, provider),
    requestedTier: firstPresent(requestPolicy.requestedTier, img2imgEdit?.engineTier, request.quality),
    requestedSize: firstPresent(
      requestPolicy.requestedSize,
      recordOf(requestPolicy.output).size,
      recordOf(img2imgEdit?.output).size,
      request.resolution,
    ),
  };
}

/** Returns the name that users see on the result and in the history. */
export function publicEngineNameOf(
  requestPolicy: LooseRecord,
  img2imgEdit: LooseRecord | null,
  engineName?: string,
): string {
  // The focus and extend modes decide the name before anything else, even if the policy also has
  // adjustRealism set.
  const { focusExtendMode } = recordOf(img2imgEdit);
  if (focusExtendMode === 'focus' || focusExtendMode === 'extend') return PRODUCTS.focusExtend;
  if (requestPolicy.adjustRealism) return PRODUCTS.adjust;
  const parts = { requestPolicy, img2imgEdit };
  // The domain picks the product within a feature. The explicit imageEditDomain fields are asked
  // before the general domain fields.
  const domain = firstPresent(
    requestPolicy.imageEditDomain,
    img2imgEdit?.imageEditDomain,
    requestPolicy.domain,
    img2imgEdit?.domain,
  );
  const product = getProductName(productForFeatureDomain(resolveImageEditFeature(parts), domain));
  // If no product matches, the label is built from the engine name, or from "Render" if that is
  // empty.
  return product ?? formatImageEditPublicLabel({ ...parts, fallbackName: engineName || 'Render' });
}

async function readReferences({ refImages = [], refBase64Array = [] }: RenderRequest): Promise<ReferenceImage[]> {
  const references: ReferenceImage[] = [];
  // The two lists are not merged. refBase64Array counts only if refImages is empty.
  for (const image of refImages.length > 0 ? refImages : refBase64Array) {
    // Skipped before reading, so that no work is spent on an image that is not sent.
    if (recordOf(image).role === WINDOW_ONLY_ROLE) continue;
    const reference = await readReferenceImage(image, 'image/png');
    // A reference without any bytes is dropped silently and does not make the request fail.
    if (reference.data?.length) references.push(reference);
  }
  return references;
}
