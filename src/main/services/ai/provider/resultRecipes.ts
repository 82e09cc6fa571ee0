/** The settings of a finished request that are stored, so that its tool can be opened again with them. */

import { normalizeImageEditFeature } from '../../../../shared/ai/imageEditFeaturePolicy.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { firstPresent, isRecord, type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';

/** What is known about the provider that handled a request. */
export interface ProviderState {
  /**
   * The fields are filled in while a request runs. `applyFailureProviderState` changes this object
   * in place, and `buildCompletedRequestPolicy` reads it afterwards into the stored policy.
   */
  actualProvider?: unknown;
  actualModel?: unknown;
  actualEndpoint?: unknown;
  fallbackReason?: unknown;
  fallbackSkippedReason?: unknown;
  gptImage2Quality?: unknown;
  gptImage2ImageSize?: unknown;
  falRequestId?: unknown;
  transactionId?: unknown;
  providerRequestId?: unknown;
  providerOutputMetadata?: unknown;
  effectiveProviderForUsage?: unknown;
  executionRoute?: unknown;
}

export interface RecipeRequest {
  imageEditFeature: unknown;
  img2imgEdit?: unknown;
  requestPolicy?: unknown;
  historyId: string;
  resultAssetId?: string | null;
  sourceAssetId?: string | null;
  sourceNodeId?: string | null;
  boardId?: ProjectId | null;
}

/** Recipes contain asset ids, never image data. */
const PICTURE_FIELDS = ['capturedImage', 'sourceImage', 'sourceImageUrl', 'fileUrl', 'dataUrl'];

/**
 * Returns a copy with the result's id, so the edit of the caller stays as it was. Without an edit
 * there is nothing to complete, and the result is null.
 */
export function buildCompletedImg2ImgEdit(img2imgEdit: unknown, resultAssetId: string): LooseRecord | null {
  return isRecord(img2imgEdit) ? { ...img2imgEdit, resultAssetId } : null;
}

export function buildCompletedRequestPolicy({
  requestPolicy,
  state,
  policyProvider,
  debugProviderOverride,
}: {
  requestPolicy: unknown;
  state: ProviderState;
  policyProvider?: unknown;
  debugProviderOverride?: unknown;
}): LooseRecord | null {
  if (!isRecord(requestPolicy)) return null;
  // These facts are stored twice, at the top level and inside `fallbackPolicy`. Both `requestId`
  // and `providerRequestId` come from the same field of the state.
  const facts = {
    actualProvider: state.actualProvider,
    actualModel: state.actualModel,
    actualEndpoint: state.actualEndpoint,
    fallbackReason: state.fallbackReason,
    fallbackSkippedReason: state.fallbackSkippedReason,
    gptImage2Quality: state.gptImage2Quality,
    gptImage2ImageSize: state.gptImage2ImageSize,
    falRequestId: state.falRequestId,
    transactionId: state.transactionId,
    requestId: state.providerRequestId,
    providerRequestId: state.providerRequestId,
  };
  // The order of the spreads matters: what actually happened replaces fields of the same name in
  // the original policy. This also holds for facts that are undefined. The policy passed in is not
  // changed.
  return {
    ...requestPolicy,
    fallbackPolicy: { ...recordOf(requestPolicy.fallbackPolicy), ...facts },
    ...facts,
    policyProvider,
    selectedProviderOverride: debugProviderOverride,
    effectiveProvider: state.effectiveProviderForUsage,
    executionRoute: state.executionRoute,
  };
}

/**
 * Returns null for a request of another feature, so the caller need not check the feature first.
 */
export function buildImg2StyleRecipe(request: RecipeRequest): LooseRecord | null {
  if (normalizeImageEditFeature(request.imageEditFeature) !== 'img2style') return null;
  const [edit, policy] = [recordOf(request.img2imgEdit), recordOf(request.requestPolicy)];
  // The preset in the policy takes precedence over the one in the edit, as with the single fields
  // below.
  const preset = recordOf(firstPresent(policy.stylePreset, edit.stylePreset));
  // Looks for a direct field in the policy, then in the edit, and then under its shorter name in
  // the preset. `stylePresetId`, for instance, ends at the preset's `id`.
  const named = (field: string, ofPreset: string) => untrimmedText(policy[field], edit[field], preset[ofPreset]);
  // The specific prompt fields come before the general ones, and the preset's own text is the last
  // resort.
  const promptText = untrimmedText(
    policy.stylePresetPromptText,
    edit.stylePresetPromptText,
    policy.promptText,
    edit.promptText,
    preset.promptText,
    preset.prompt,
  );
  // Ids given with the request win over those in the edit, and missing ones are stored as null.
  // The prompt appears under two names, or not at all if no text was found.
  return {
    feature: 'img2style',
    historyId: request.historyId,
    resultAssetId: request.resultAssetId || null,
    sourceAssetId: request.sourceAssetId || edit.sourceAssetId || null,
    sourceNodeId: request.sourceNodeId || edit.sourceNodeId || null,
    boardId: request.boardId || edit.boardId || null,
    stylePresetId: named('stylePresetId', 'id'),
    stylePresetLabel: named('stylePresetLabel', 'label'),
    styleCategory: named('styleCategory', 'category'),
    sceneType: named('sceneType', 'sceneType'),
    ...(promptText && { stylePresetPromptText: promptText, promptText }),
  };
}

export function buildConceptToImageRecipe(request: RecipeRequest): LooseRecord | null {
  if (normalizeImageEditFeature(request.imageEditFeature) !== 'conceptToImage') return null;
  const [edit, policy] = [recordOf(request.img2imgEdit), recordOf(request.requestPolicy)];
  // The recipe that the tool itself supplied is the basis, from the edit if it has one, else from
  // the policy.
  const source = recordOf([edit.conceptToImageRecipe, policy.conceptToImageRecipe].find(isRecord));
  // Removes image data and file addresses from the top level of the recipe before it is copied.
  const kept = Object.entries(source).filter(([field]) => !PICTURE_FIELDS.includes(field));
  // What the request says wins, then the recipe, the edit and finally the policy.
  const placeOf = (field: 'sourceAssetId' | 'sourceNodeId' | 'boardId') =>
    firstPresent(request[field], source[field], edit[field], policy[field]);
  // Here the recipe comes first and the policy last, whereas the style recipe above starts with
  // the policy.
  const textIn = (field: string) => untrimmedText(source[field], edit[field], policy[field]);
  // The first array wins even if it is empty, so an empty list in the recipe hides a filled one in
  // the edit or policy.
  const assetRefs = [source, edit, policy].map((place) => place.assetRefs).find(Array.isArray);
  const referenceImages = [source, policy].map((place) => place.referenceImages).find(Array.isArray);
  // The kept fields are spread first so that the values determined here replace them. A field that
  // ends up null here is dropped below, even if the old recipe had a blank text in it.
  const recipe: LooseRecord = {
    ...Object.fromEntries(kept),
    feature: 'conceptToImage',
    historyId: request.historyId,
    resultAssetId: firstPresent(request.resultAssetId, source.resultAssetId, edit.resultAssetId),
    sourceAssetId: placeOf('sourceAssetId'),
    sourceNodeId: placeOf('sourceNodeId'),
    boardId: placeOf('boardId'),
    domain: textIn('domain'),
    imageEditDomain: textIn('imageEditDomain'),
    sceneType: textIn('sceneType'),
    engineTier: untrimmedText(source.engineTier, edit.engineTier, policy.requestedTier),
    outputSize: untrimmedText(source.outputSize, recordOf(edit.output).size, policy.requestedSize),
    previewAssetId: firstPresent(request.resultAssetId, source.previewAssetId),
    ...(assetRefs && { assetRefs }),
    ...(referenceImages && { referenceImages }),
  };
  // Drops null and undefined only. Values such as false, 0 and an empty string from the original
  // recipe are preserved.
  return Object.fromEntries(Object.entries(recipe).filter(([, value]) => value !== null && value !== undefined));
}

/** Copies provider details from an error. Ids that are already known are kept. */
export function applyFailureProviderState(state: ProviderState, error: unknown): void {
  // `Object` turns null and undefined into an empty object, so a thrown value without details
  // changes nothing.
  const failure = Object(error) as LooseRecord;
  // The error tells which provider failed, so its values replace earlier ones. Empty values do not
  // erase what is known.
  for (const field of ['actualProvider', 'actualModel', 'actualEndpoint'] as const) {
    if (failure[field]) state[field] = failure[field];
  }
  // From here on, gaps are filled but existing values stay. With 'a' in the state and 'b' in the
  // error, 'a' is kept.
  state.providerRequestId ||= failure.requestId;
  state.falRequestId ||= failure.falRequestId;
  state.transactionId ||= failure.transactionId;
  state.providerOutputMetadata ||= failure.providerOutput;
}

function untrimmedText(...values: readonly unknown[]): string | null {
  // Skips texts of only white space, but returns the chosen one with its outer spaces intact:
  // given '  ' and ' Loft ', the result is ' Loft '.
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '') ?? null;
}
