/** Opens the page of a tool, with the picture and the settings of a result if there is one. */
import type { BoardNode } from '../../../../shared/board/model.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import { textOf as textIn } from '../../../../shared/records/looseValues.ts';
import { openPage } from '../../../platform/pages/navigation.ts';
import { getHistoryEntryById } from '../../history/historyReads.ts';
import { type Generation, readGeneration } from '../../run/waitingNode.ts';
import { type AiTool, aiToolOf, toolOfEntry, toolRoute } from '../../tools/registry.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';
import { changeToolState, type ToolState } from './toolState.ts';

export function openTool(id: string, changes: Partial<ToolState> = {}): void {
  changeToolState(id, { shown: null, ...changes });
  openPage(toolRoute(id));
}

/** True for results on a board whose tool has a page. */
export function canReopen({ data }: BoardNode): boolean {
  const made = readGeneration(data);
  return made ? aiToolOf(made.tool)?.page !== undefined : textIn(data.historyId) !== '';
}

export async function reopenResult(boardId: string, { data }: BoardNode): Promise<boolean> {
  const made = readGeneration(data);
  if (made) return openGeneration(made, boardId);
  const entry = await getHistoryEntryById(textIn(data.historyId)).catch(() => null);
  return entry !== null && openEntry(entry);
}

function openGeneration({ tool, settings, source }: Generation, boardId: string): boolean {
  openTool(tool, { settings, boardId, source: source && { ...source, name: '', boardId } });
  return true;
}

/** Returns false if the entry's tool has no page. `entry` must have its options, which lists leave out. */
export function openEntry(entry: HistoryEntry): boolean {
  const tool = toolOfEntry(entry);
  if (!tool?.page) return false;
  openTool(tool.id, { ...stateOfEntry(tool, entry), shown: { kind: 'entry', entry } });
  return true;
}

export function stateOfEntry(tool: AiTool, entry: HistoryEntry): Pick<ToolState, 'settings' | 'source'> {
  return { settings: tool.restore?.(entry) ?? {}, source: sourceOfEntry(entry) };
}

export function sourceOfEntry({ sourceAssetId, displayLabel }: HistoryEntry): SourcePicture | null {
  return sourceAssetId ? { assetId: sourceAssetId, name: displayLabel ?? '', boardId: null, nodeId: null } : null;
}
