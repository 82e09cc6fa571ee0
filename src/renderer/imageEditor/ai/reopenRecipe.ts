/** Loads the settings of a layer that the AI has made, so that it can be made again in another way. */
import type { ImageLayer, LayerOrigin } from '../../../shared/imageEditor/imageDocument.ts';
import { readWholeEntry } from '../../ai/kit/page/openTool.ts';
import { readCreateSettings } from '../../ai/tools/create.ts';
import { aiToolOf } from '../../ai/tools/registry.ts';
import { readStyliseSettings } from '../../ai/tools/stylise.ts';
import { AI_TOOL_IDS, type AiPanelState, type AiToolId, aiPanel, newRequest } from './aiPanelState.ts';
import { readFocusExtendSettings, readImageEditSettings } from './imageEditSettings.ts';

type Recipe = LayerOrigin & { tool: AiToolId; historyId: string };

/** Null for layers that nobody can make again. */
export function layerRecipeReference(layer: ImageLayer | undefined): Recipe | null {
  const origin = layer?.type === 'raster' ? layer.origin : undefined;
  const tool = AI_TOOL_IDS.find((id) => id === origin?.tool);
  return origin?.historyId && tool ? { ...origin, historyId: origin.historyId, tool } : null;
}

/** False if the history no longer has the settings. */
export async function reopenRecipe({ tool, historyId }: Recipe): Promise<boolean> {
  const entry = await readWholeEntry(historyId);
  if (!entry) return false;
  const settings = aiToolOf(tool)?.restore?.(entry) ?? {};
  aiPanel.setState({ tool, ...panelStateOf(tool, settings) });
  return true;
}

/** Areas belong to the picture as it was. The new request uses what is selected now. */
function panelStateOf(tool: AiToolId, settings: Parameters<typeof readImageEditSettings>[0]): Partial<AiPanelState> {
  if (tool === 'imgEdit') {
    const { requests, tier, size } = readImageEditSettings(settings);
    const drafts = requests.map(({ prompt, reference }) => ({ ...newRequest(), prompt, reference }));
    return { quality: { tier, size }, ...(drafts.length > 0 && { requests: drafts }) };
  }
  if (tool === 'focusExtend') {
    const { prompt, tier, size } = readFocusExtendSettings(settings);
    return { framePrompt: prompt, quality: { tier, size } };
  }
  if (tool === 'stylise') {
    const { tier, size, ...style } = readStyliseSettings(settings);
    return { style, quality: { tier, size } };
  }
  return tool === 'create' ? { createPrompt: readCreateSettings(settings).prompt } : {};
}
