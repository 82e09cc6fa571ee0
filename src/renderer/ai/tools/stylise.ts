/** Gives a picture another mood, material or hand, and leaves its room as it is. */
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { findStylePreset } from './stylePresets.ts';
import { pictureData, type Restore, requireSource, type SubmitTool } from './tool.ts';

export type StyliseSettings = { presetId: string; domain: string; wishes: string; size: string };

/** Enough for results of 2K; larger sources only travel longer. */
const SOURCE_SIDE = 2048;

export const submitStylise: SubmitTool = async ({ request, settings, source, assets, invoke }) => {
  const { nodeId, assetId } = requireSource({ source });
  const { data: sourceBase64, mime: sourceMime } = await pictureData(assets, assetId, SOURCE_SIDE);
  const preset = findStylePreset(textOf(settings.presetId));
  const wishes = textOf(settings.wishes);
  // An empty size becomes 1K, and the same value is then sent in all fields that contain the size.
  const size = textOf(settings.size) || '1K';
  // Everything except the exact text "architecture" counts as an interior, including a missing
  // value.
  const domain = settings.domain === 'architecture' ? 'architecture' : 'interior';
  const stylePreset = { id: preset.id, label: preset.name.en, category: preset.category, promptText: preset.prompt };
  // Shared by the edit and the request policy below, so that both name the same style and domain.
  const facts = { feature: 'img2style', domain, imageEditDomain: domain, sceneType: domain, stylePreset };
  // The prompt joins the preset's text and the wishes with a line break, or is only the preset's
  // text if there are no wishes. `basePrompt` contains the wishes alone, because `restoreStylise`
  // couldn't separate them from the joined prompt.
  return invoke('render:submit', {
    ...request,
    sourceAssetId: assetId,
    sourceNodeId: nodeId,
    sourceBase64,
    sourceMime,
    provider: 'gemini',
    prompt: [preset.prompt, wishes].filter(Boolean).join('\n'),
    resolution: size,
    quality: 'balanced',
    img2imgEdit: { ...facts, engineTier: 'balanced', output: { size }, basePrompt: wishes },
    requestPolicy: {
      ...facts,
      publicLabel: 'Image Stylizer',
      requestedTier: 'balanced',
      requestedSize: size,
      selectedProvider: 'gemini',
      requestedProvider: 'gemini',
      output: { size },
    },
  });
};

/**
 * Reads the fields that `submitStylise` writes to `img2imgEdit`, so a renamed field must change in
 * both places. The domain and size are returned as stored; their defaults are applied when the
 * settings are submitted.
 */
export const restoreStylise: Restore = ({ options }) => {
  const edit = recordOf(options.img2imgEdit);
  return {
    presetId: textOf(recordOf(edit.stylePreset).id),
    domain: textOf(edit.domain),
    wishes: textOf(edit.basePrompt),
    size: textOf(recordOf(edit.output).size),
  };
};
