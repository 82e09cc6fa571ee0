/** Finds the prompt that the user typed, which can differ from the one that was sent to the AI. */
import { compactTextOf, type LooseRecord, recordOf, textOf } from '../records/looseValues.ts';

export type HistoryPromptKind = 'img-create' | 'img-edit' | 'video';

const IMG_CREATE_WORDS = ['texttoimage', 'creation'];

/** Returns null for kinds of generations that show no prompt. */
export function getHistoryPromptKind(given: unknown): HistoryPromptKind | null {
  const entry = recordOf(given);
  const options = recordOf(entry.options);
  const type = compactTextOf(entry.type);
  const features = [
    entry.historyFeature,
    entry.history_feature,
    options.feature,
    recordOf(options.requestPolicy).feature,
  ];
  const feature = compactTextOf(features.find((value) => value !== undefined && value !== null && value !== ''));
  if (type === 'video') return 'video';
  if (type === 'imgedit' || feature === 'imgedit') return 'img-edit';
  const isCreation = IMG_CREATE_WORDS.includes(type) || feature === 'texttoimage' || feature === 'txt2img';
  return isCreation ? 'img-create' : null;
}

/** Accepts a complete entry or a row that contains only some of the options. */
export function getHistoryUserPrompt(given: unknown): string | null {
  const entry = recordOf(given);
  const kind = getHistoryPromptKind(entry);
  const prompt = kind && PROMPTS_OF[kind](entry, recordOf(entry.options)).find(textOf);
  return textOf(prompt) || null;
}

const PROMPTS_OF: Record<HistoryPromptKind, (entry: LooseRecord, options: LooseRecord) => unknown[]> = {
  video: (entry, options) => [
    entry.userPrompt,
    entry.videoUserPrompt,
    entry.video_user_prompt,
    options.userPrompt,
    entry.videoPromptSummary,
    entry.video_prompt_summary,
    options.promptSummary,
  ],
  'img-edit': (entry, options) => [
    entry.userPrompt,
    entry.imgEditBasePrompt,
    entry.img_edit_base_prompt,
    recordOf(options.img2imgEdit).basePrompt,
  ],
  'img-create': (entry, options) => [
    entry.userPrompt,
    entry.textToImagePrompt,
    entry.text_to_image_prompt,
    options.prompt,
    recordOf(options.textToImage).prompt,
  ],
};
