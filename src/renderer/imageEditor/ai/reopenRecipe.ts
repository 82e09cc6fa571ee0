/** Loads the settings of a layer that the AI has created, so that the user can change them and run the tool again. */

import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { ImageLayer, LayerOrigin, RasterLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { restoreMask } from '../../ai/kit/mask/restoreMask.ts';
import { readWholeEntry } from '../../ai/kit/page/openTool.ts';
import { assetsOfBoard } from '../../ai/kit/source/sourceAssets.ts';
import { readCreateSettings } from '../../ai/tools/create.ts';
import { aiToolOf } from '../../ai/tools/registry.ts';
import { readStylizeSettings } from '../../ai/tools/stylize.ts';
import type { Selection } from '../document/selection.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { notifyEditor } from '../editor/notices.ts';
import { roundedFrame } from '../focusExtend/frame.ts';
import { selectPicture } from '../selection/selections.ts';
import { AI_TOOL_IDS, type AiPanelState, type AiToolId, aiPanel, newRequest } from './aiPanelState.ts';
import { type ImageEditSettings, readFocusExtendSettings, readImageEditSettings } from './imageEditSettings.ts';

type Recipe = LayerOrigin & { tool: AiToolId; historyId: string };

/** Returns null for layers that can't be created again. */
export function layerRecipeReference(layer: ImageLayer | undefined): Recipe | null {
  const origin = layer?.type === 'raster' ? layer.origin : undefined;
  const tool = AI_TOOL_IDS.find((id) => id === origin?.tool);
  return origin?.historyId && tool ? { ...origin, historyId: origin.historyId, tool } : null;
}

/** Returns false if the history no longer contains the settings. */
export async function reopenRecipe(
  editor: ImageEditor,
  { tool, historyId }: Recipe,
  layer: ImageLayer,
  boardId: ProjectId | null,
): Promise<boolean> {
  const { areasFrame } = aiPanel.getState();
  const entry = await readWholeEntry(historyId, boardId ?? undefined);
  if (!entry) return false;
  // The user has opened another document in the meantime, and the panel now belongs to that one.
  if (aiPanel.getState().areasFrame !== areasFrame) return true;
  const settings = aiToolOf(tool)?.restore?.(entry) ?? {};
  aiPanel.setState({
    tool,
    scope: 'picture',
    isSizeChosen: true,
    ...panelStateOf(tool, settings, boardId),
  });
  if (tool === 'imgEdit') await restoreAreas(editor, readImageEditSettings(settings), layer, boardId);
  if (layer.type !== 'raster') return true;
  if (tool === 'erase') await restoreSelection(editor, textOf(settings.maskAssetId), layer, boardId);
  if (tool === 'focusExtend') {
    const { subjectAssetId } = readFocusExtendSettings(settings);
    await restoreSelection(editor, subjectAssetId, layer, boardId);
    editor.ui.setState({ frame: roundedFrame(layer) });
  }
  return true;
}

/** Shows the settings of an image edit in the panel of the picture that is opened next. */
export function prepareEdit(settings: PlainRecord, boardId: ProjectId | null): void {
  aiPanel.setState({ prepared: { settings, boardId } });
}

export function restorePreparedEdit(editor: ImageEditor): void {
  const { prepared } = aiPanel.getState();
  const [layer] = editor.doc().layers;
  if (!prepared || !layer) return;
  const { settings, boardId } = prepared;
  aiPanel.setState({
    tool: 'imgEdit',
    scope: 'picture',
    isSizeChosen: true,
    prepared: null,
    ...panelStateOf('imgEdit', settings, boardId),
  });
  void restoreAreas(editor, readImageEditSettings(settings), layer, boardId);
}

/** The allowed difference between the two aspect ratios. */
const RATIO_TOLERANCE = 0.02;

/** Returns true if the layer still has the shape of the picture on which the areas were drawn. */
export function fitsRecipe({ width, height }: Size, sent: Size): boolean {
  return sent.height > 0 && Math.abs(width / height / (sent.width / sent.height) - 1) <= RATIO_TOLERANCE;
}

/** The last request uses the current selection, so its area is selected again. */
async function restoreAreas(
  editor: ImageEditor,
  { requests, ...sent }: ImageEditSettings,
  layer: ImageLayer,
  boardId: ProjectId | null,
): Promise<void> {
  if (layer.type !== 'raster' || !fitsRecipe(layer, sent)) return;
  const areas = await Promise.all(requests.map(({ maskAssetId }) => readArea(editor, maskAssetId, layer, boardId)));
  // Requests for the whole picture must not take over the current selection.
  editor.document.select(areas.at(-1) ?? null);
  aiPanel.setState(({ requests: drafts }) => ({
    requests: drafts.map((draft, index) =>
      index < drafts.length - 1 ? { ...draft, area: areas[index] ?? null } : draft,
    ),
  }));
}

async function restoreSelection(
  editor: ImageEditor,
  maskAssetId: string,
  layer: RasterLayer,
  boardId: ProjectId | null,
): Promise<void> {
  editor.document.select(await readArea(editor, maskAssetId, layer, boardId));
}

/** Returns null if the mask is missing, or if the layer no longer has its shape. */
async function readArea(
  editor: ImageEditor,
  maskAssetId: string,
  layer: RasterLayer,
  boardId: ProjectId | null,
): Promise<Selection | null> {
  const mask = maskAssetId ? await restoreMask(assetsOfBoard(boardId), maskAssetId).catch(reportLostArea) : null;
  if (mask?.kind !== 'picture' || !fitsRecipe(layer, mask.picture)) return null;
  return selectPicture(editor.doc(), mask.picture, layer);
}

/** Otherwise, the next run would edit the whole picture instead of the area. */
function reportLostArea(error: unknown): null {
  console.warn('[image editor] the area of a result could not be read:', messageOf(error));
  notifyEditor('aiTools:result.areaNotLoaded', { type: 'warning', replaceKey: 'image-editor-area' });
  return null;
}

function panelStateOf(tool: AiToolId, settings: PlainRecord, boardId: ProjectId | null): Partial<AiPanelState> {
  if (tool === 'imgEdit') {
    const { requests, tier, size } = readImageEditSettings(settings);
    const drafts = requests.map(({ prompt, reference }) => ({
      ...newRequest(),
      prompt,
      reference: reference && { ...reference, boardId },
    }));
    return { quality: { tier, size }, ...(drafts.length > 0 && { requests: drafts }) };
  }
  if (tool === 'focusExtend') {
    const { prompt, tier, size } = readFocusExtendSettings(settings);
    return { framePrompt: prompt, quality: { tier, size } };
  }
  if (tool === 'stylise') {
    const { tier, size, ...style } = readStylizeSettings(settings);
    return { style, quality: { tier, size } };
  }
  return tool === 'create' ? { createPrompt: readCreateSettings(settings).prompt } : {};
}
