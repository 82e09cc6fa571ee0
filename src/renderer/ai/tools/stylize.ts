/** Changes the mood, material or drawing style of a picture, and keeps its room unchanged. */
import type { PlainRecord } from '../../../shared/board/model.ts';
import { firstText, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { measurePicture } from '../board/pictureFacts.ts';
import { editPolicy, isGpt, type Quality, qualityPolicy, readEditQuality } from './quality.ts';
import type { SavedStyle } from './savedStyle.ts';
import { findBuiltInStyle } from './stylePresets.ts';
import { pictureData, type Restore, requireSource, type SubmitTool } from './tool.ts';

export type StyleDomain = 'interior' | 'architecture';

export type StylizeSettings = Quality & { style: SavedStyle | null; domain: StyleDomain; wishes: string };

/** Enough for results of 2K. A larger source would only take longer to upload. */
const SOURCE_SIDE = 2048;

/** Reads saved settings. Values that this version doesn't know are replaced by the defaults. */
export function readStylizeSettings(settings: PlainRecord): StylizeSettings {
  return {
    ...readEditQuality(settings),
    style: readStyle(settings),
    domain: settings.domain === 'architecture' ? 'architecture' : 'interior',
    // The text is not trimmed, because the user may still be typing.
    wishes: typeof settings.wishes === 'string' ? settings.wishes : '',
  };
}

function readStyle({ style, presetId }: PlainRecord): SavedStyle | null {
  const { id, label, category, promptText } = recordOf(style);
  if (textOf(id) || textOf(promptText)) {
    return { id: textOf(id), label: textOf(label), category: textOf(category), promptText: textOf(promptText) };
  }
  return textOf(presetId) ? findBuiltInStyle(textOf(presetId)) : null;
}

export const submitStylize: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const { style, domain, wishes, ...quality } = readStylizeSettings(settings);
  const { data: sourceBase64, mime: sourceMime } = await pictureData(assets, assetId, SOURCE_SIDE);
  const facts = { feature: 'img2style', domain, imageEditDomain: domain, sceneType: domain, stylePreset: style };
  const policy = isGpt(quality)
    ? editPolicy(quality, await measurePicture(`data:${sourceMime};base64,${sourceBase64}`), { isPadded: true })
    : qualityPolicy(quality);
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64,
    sourceMime,
    provider: textOf(policy.requestedProvider),
    ...(isGpt(quality) && { model: quality.tier }),
    prompt: [style?.promptText, wishes.trim()].filter(Boolean).join('\n'),
    resolution: quality.size,
    quality: quality.tier,
    img2imgEdit: { ...facts, engineTier: quality.tier, output: policy.output, basePrompt: wishes.trim() },
    requestPolicy: { ...facts, publicLabel: 'Image Stylizer', ...policy },
  });
};

/** Other versions store the fields of the style separately, in one of the two records. */
export const restoreStylize: Restore = ({ options }) => {
  const edit = recordOf(options.img2imgEdit);
  const policy = recordOf(options.requestPolicy);
  const preset = recordOf(policy.stylePreset ?? edit.stylePreset);
  const read = (name: string, own: unknown) => firstText(policy[name], edit[name], own) ?? '';
  return {
    style: {
      id: read('stylePresetId', preset.id),
      label: read('stylePresetLabel', preset.label),
      category: read('styleCategory', preset.category),
      promptText: read('stylePresetPromptText', preset.promptText),
    },
    domain: textOf(edit.domain),
    wishes: textOf(edit.basePrompt),
    tier: textOf(edit.engineTier),
    size: textOf(recordOf(edit.output).size),
  };
};
