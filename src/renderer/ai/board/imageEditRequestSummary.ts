import { normalizeGenerationSize } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import { firstPresent, type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';

export interface ImageEditRequestSummary {
  modelId: string | null;
  quality: string | null;
  size: string | null;
}

const MODELS_OF_TIERS: Readonly<Record<string, string>> = {
  balanced: 'gemini-3.1-flash-image',
  performance: 'gemini-3-pro-image',
};

/**
 * Returns the model and the size with which a picture on a board was made. Each version of the program has stored them
 * in a different place.
 */
export function imageEditRequestSummary(data: LooseRecord): ImageEditRequestSummary {
  const [policy, edit] = [recordOf(data.requestPolicy), recordOf(data.img2imgEdit)];
  const [policyGpt, editGpt] = [recordOf(policy.gptImage25), recordOf(edit.gptImage25)];
  const settings = recordOf(recordOf(data.generation).settings);
  const modelId = firstPresent(
    policy.requestedModel,
    policyGpt.model,
    edit.requestedModel,
    editGpt.model,
    data.modelId,
    settings.model,
    MODELS_OF_TIERS[textOf(settings.tier)],
  );
  const size = firstPresent(
    policy.requestedSize,
    recordOf(edit.output).size,
    recordOf(data.output).size,
    settings.size,
  );
  return {
    modelId: textOf(modelId) || null,
    quality: textOf(firstPresent(policyGpt.quality, editGpt.quality)) || null,
    size: normalizeGenerationSize(size, null),
  };
}
