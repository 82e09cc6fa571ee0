/** A picture from words, guided by others where the model takes them. */

import { IMAGE_MODEL_LABELS, normalizeGenerationSize } from '../../../shared/ai/generationOptionLabelPolicy.ts';
import {
  GPT_IMAGE_25_ASPECTS,
  GPT_IMAGE_25_QUALITIES,
  gptImage25Size,
  isGptImage25,
} from '../../../shared/ai/gptImage25Options.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { withTeamFields } from '../run/teamScope.ts';
import { pictureData, type Restore, type SubmitTool } from './tool.ts';

export const NANO_BANANA = 'nano-banana-2';

/** More the server refuses. */
export const MOST_REFERENCES = 2;
const LONGEST_REFERENCE_PROMPT = 1_000;

const WIDE_ASPECTS = ['1:1', '4:3', '3:2', '16:9', '3:4', '2:3', '9:16'] as const;

export interface CreateModel {
  id: string;
  label: string;
  /** None: the model decides. */
  aspects: readonly string[];
  takesReferences: boolean;
}

export const CREATE_MODELS: readonly CreateModel[] = [
  modelOf(NANO_BANANA, WIDE_ASPECTS, true),
  modelOf('gpt-image-2.5-flare', GPT_IMAGE_25_ASPECTS),
  modelOf('flux-2-dev', []),
  modelOf('flux-schnell', []),
];

function modelOf(id: string, aspects: readonly string[], takesReferences = false): CreateModel {
  return { id, label: IMAGE_MODEL_LABELS[id] ?? id, aspects, takesReferences };
}

export type CreateReference = { assetId: string; label: string; refPrompt: string };

export type CreateSettings = {
  prompt: string;
  model: string;
  aspectRatio: string;
  references: CreateReference[];
  /** The rest counts for GPT models only. */
  size: string;
  quality: string;
  isTransparent: boolean;
};

/** On team boards, the server has no model that takes references. */
export function createModelsOn(boardId: string | null | undefined): readonly CreateModel[] {
  return namesTeamBoard(boardId) ? CREATE_MODELS.filter(({ takesReferences }) => !takesReferences) : CREATE_MODELS;
}

/** Settings that another release left on a board are read as far as they go. */
export function readCreateSettings(settings: PlainRecord, models = CREATE_MODELS): CreateSettings {
  const model = models.find(({ id }) => id === settings.model) ?? models[0];
  return {
    // As it is being written, with its spaces.
    prompt: typeof settings.prompt === 'string' ? settings.prompt : '',
    model: model?.id ?? NANO_BANANA,
    aspectRatio: model?.aspects.find((aspect) => aspect === settings.aspectRatio) ?? model?.aspects[0] ?? '1:1',
    references: readReferences(settings.references),
    size: normalizeGenerationSize(settings.size) ?? '1K',
    quality: GPT_IMAGE_25_QUALITIES.find((quality) => quality === settings.quality) ?? 'medium',
    isTransparent: settings.isTransparent === true,
  };
}

function readReferences(saved: unknown): CreateReference[] {
  return listOf(saved)
    .map(recordOf)
    .flatMap(({ assetId, label, refPrompt }) =>
      textOf(assetId) ? [{ assetId: textOf(assetId), label: textOf(label), refPrompt: String(refPrompt ?? '') }] : [],
    );
}

export const submitCreate: SubmitTool = async ({ request, settings, assets, invoke }) => {
  const models = createModelsOn(request.boardId);
  const { prompt, model, aspectRatio, references, size, quality, isTransparent } = readCreateSettings(settings, models);
  const asked = { ...withTeamFields(request), prompt: prompt.trim(), model };
  if (isGptImage25(model)) {
    const imageSize = gptImage25Size(size, aspectRatio);
    const background = isTransparent ? 'transparent' : 'auto';
    return invoke('text-to-image:submit', { ...asked, size, quality, background, ...(imageSize && { imageSize }) });
  }
  if (model !== NANO_BANANA) return invoke('text-to-image:submit', asked);
  const guides = references.slice(0, MOST_REFERENCES);
  const normalizedRefImages = await Promise.all(
    guides.map(async ({ assetId, label, refPrompt }) => ({
      ...(await pictureData(assets, assetId, 1024)),
      refAssetId: assetId,
      assetId,
      label,
      refPrompt: refPrompt.trim(),
      role: 'reference',
    })),
  );
  const providerPrompt = buildReferencePromptText({ prompt, referenceImages: guides }) ?? asked.prompt;
  return invoke('text-to-image:submit', { ...asked, aspectRatio, providerPrompt, normalizedRefImages });
};

/** What the model reads: the prompt, then what each picture beside it is for. Null when no picture says anything. */
export function buildReferencePromptText({
  prompt,
  referenceImages,
}: {
  prompt: string;
  referenceImages: readonly Partial<CreateReference>[];
}): string | null {
  const lines = referenceImages.slice(0, MOST_REFERENCES).flatMap(({ label, refPrompt = '' }, index) => {
    const words = refPrompt.trim().slice(0, LONGEST_REFERENCE_PROMPT);
    return words ? [`- ${label?.trim() || `Reference ${index + 1}`}: ${words}`] : [];
  });
  return prompt.trim() && lines.length ? [prompt.trim(), '', '[References]', ...lines].join('\n') : null;
}

export const restoreCreate: Restore = ({ options, prompt }) => {
  const { width, height } = recordOf(options.output);
  return {
    prompt: textOf(recordOf(options.textToImage).prompt) || textOf(options.prompt) || (prompt ?? ''),
    model: textOf(options.modelId) || textOf(options.model),
    aspectRatio: nearestAspect(Number(width) / Number(height)),
    references: readReferences(recordOf(options.requestPolicy).referenceImages),
    size: textOf(options.size),
    quality: textOf(options.quality),
    isTransparent: options.background === 'transparent',
  };
};

/** Pictures are rarely exact to the pixel. */
export function nearestAspect(ratio: number): string {
  const distance = (aspect: string) => {
    const [width = 1, height = 1] = aspect.split(':').map(Number);
    return Math.abs(Math.log(ratio * (height / width)));
  };
  return WIDE_ASPECTS.reduce((best, aspect) => (distance(aspect) < distance(best) ? aspect : best), '1:1');
}
