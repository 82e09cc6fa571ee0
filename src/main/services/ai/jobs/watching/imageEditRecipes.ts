/** Builds the recipe that a result on a board stores, so that the tool can be reopened with the same settings. */
import { isGptImage25 } from '../../../../../shared/ai/gptImage25Options.ts';
import type { JobResultFields } from '../../../../../shared/channels/job.ts';
import {
  firstPresent,
  firstText,
  isRecord,
  type LooseRecord,
  recordOf,
} from '../../../../../shared/records/looseValues.ts';

interface Request {
  requestPolicy: unknown;
  img2imgEdit: unknown;
}

/**
 * The ids come from the finished job, because the request was made before the result had an asset
 * or a history entry.
 */
type Result = Pick<JobResultFields, 'historyId' | 'assetId' | 'sourceAssetId' | 'sourceNodeId' | 'boardId'>;

export function imageToStyleRecipe({ requestPolicy, img2imgEdit }: Request, result: Result): LooseRecord {
  // The order decides: if the policy has the scene type "indoor" and the edit has "outdoor", the
  // recipe gets "indoor".
  const parts = [recordOf(requestPolicy), recordOf(img2imgEdit)];
  const inParts = (key: string) => firstPresent(...parts.map((part) => part[key]));
  // The preset is taken whole from one of the two parts. Its fields are used only where neither
  // part has the value directly.
  const preset = recordOf(inParts('stylePreset'));
  const requestedModel = firstText(inParts('requestedModel'));
  const promptText = firstText(
    inParts('stylePresetPromptText'),
    inParts('promptText'),
    preset.promptText,
    preset.prompt,
  );
  // Model and output settings are stored only for the models that isGptImage25 accepts. A prompt
  // is stored under two names, and both are left out if there is none.
  return {
    feature: 'img2style',
    ...(isGptImage25(requestedModel) && { requestedModel, ...gptImageRequest(inParts) }),
    historyId: result.historyId,
    resultAssetId: result.assetId,
    sourceAssetId: result.sourceAssetId,
    sourceNodeId: result.sourceNodeId,
    boardId: result.boardId,
    stylePresetId: firstText(inParts('stylePresetId'), preset.id),
    stylePresetLabel: firstText(inParts('stylePresetLabel'), preset.label),
    styleCategory: firstText(inParts('styleCategory'), preset.category),
    sceneType: firstText(inParts('sceneType'), preset.sceneType),
    ...(promptText && { stylePresetPromptText: promptText, promptText }),
  };
}

/**
 * Reads from both parts through the caller's lookup, so the policy comes first here too.
 */
function gptImageRequest(inParts: (key: string) => unknown): LooseRecord {
  const { size, width, height, aspectRatio } = recordOf(inParts('output'));
  const { quality, imageSize, background } = recordOf(inParts('gptImage25'));
  // Only an object with a width and a height is kept. A size given as a word becomes null.
  const pixels = isRecord(imageSize) ? { width: imageSize.width, height: imageSize.height } : null;
  // A requested size wins over the one in the output: without requestedSize, an output size of
  // "1024x1024" is used, and without both it is null.
  return {
    requestedSize: inParts('requestedSize') ?? size ?? null,
    output: { size, width, height, ...(aspectRatio ? { aspectRatio } : {}) },
    gptImage25: { quality: quality ?? null, imageSize: pixels, background: background ?? null },
  };
}

/** Returns null if the request contains no recipe. */
export function conceptToImageRecipe({ requestPolicy, img2imgEdit }: Request, result: Result): LooseRecord | null {
  const [policy, edit] = [recordOf(requestPolicy), recordOf(img2imgEdit)];
  // Here the edit comes before the policy, unlike in imageToStyleRecipe. Values that aren't
  // objects are skipped.
  const recipe = [edit.conceptToImageRecipe, policy.conceptToImageRecipe].find(isRecord);
  if (!recipe) return null;
  // Looks in the result first, then in the stored recipe, the edit and the policy.
  const known = (key: 'sourceAssetId' | 'sourceNodeId' | 'boardId') =>
    firstPresent(result[key], recipe[key], edit[key], policy[key]) ?? null;
  // The stored recipe may contain ids from an earlier result. They are spread first, so that the
  // ids of this result replace them and the old ones remain only where this result has none.
  return {
    ...recipe,
    feature: 'conceptToImage',
    historyId: firstPresent(result.historyId, recipe.historyId) ?? null,
    resultAssetId: firstPresent(result.assetId, recipe.resultAssetId) ?? null,
    sourceAssetId: known('sourceAssetId'),
    sourceNodeId: known('sourceNodeId'),
    boardId: known('boardId'),
  };
}
