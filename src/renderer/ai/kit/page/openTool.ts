/** Opens the page of a tool, optionally with the picture and the settings of a result. */

import type { BoardNode } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { HistoryEntry } from '../../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textOf as textIn } from '../../../../shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import { textOf } from '../../../locales/index.ts';
import { beginOpening, openPage } from '../../../platform/pages/navigation.ts';
import { openBoards, projects } from '../../../project/index.ts';
import { findBoard } from '../../../project/state/projectsState.ts';
import { addToast } from '../../../ui/index.ts';
import { nameOfEntry } from '../../history/historyList.ts';
import { getHistoryEntryById, getTeamHistoryEntry } from '../../history/historyReads.ts';
import { teamScopeOf } from '../../run/teamScope.ts';
import { readGeneration } from '../../run/waitingNode.ts';
import { type AiTool, aiToolOf, canReopenTool, toolOfEntry, toolRoute } from '../../tools/registry.ts';
import { offerReplacedText } from '../presets/offerReplacedText.ts';
import type { SourcePicture } from '../source/sourcePicture.ts';
import {
  changeToolState,
  isOfOtherProject,
  isPictureOpen,
  openToolState,
  readToolState,
  restoreToolState,
  type ToolState,
} from './toolState.ts';
import type { ToolSession } from './useTool.ts';

export function openTool(id: string, changes: Partial<ToolState> = {}): void {
  const editor = aiToolOf(id)?.editor;
  const { settings, source, boardId = null } = changes;
  if (editor) {
    if (settings && source) void editor.reopen({ settings, source, boardId });
    else editor.open();
    return;
  }
  const isOutdated = source === undefined && isOfOtherProject(readToolState(id).source, boardId);
  const next = isOutdated ? { ...changes, source: null } : changes;
  if (settings) restoreSettings(id, { shown: null, ...next });
  else openToolState(id, next);
  openPage(toolRoute(id));
}

/** The user can bring back a text that the settings of the result have replaced. */
function restoreSettings(id: string, changes: Partial<ToolState>): void {
  const replaced = restoreToolState(id, changes);
  const { source, settings } = readToolState(id);
  const text = textIn(replaced.prompt) || textIn(replaced.wishes);
  if (text === (textIn(settings.prompt) || textIn(settings.wishes))) return;
  offerReplacedText(text, () => isPictureOpen(id, source) && changeToolState(id, { settings: replaced }));
}

/**
 * Opens another tool for the same project and the same photo on its board. If its page keeps a photo of another project, the
 * results must be added to that one.
 */
export function switchTool(id: string, { source, boardId }: Pick<ToolSession, 'source' | 'boardId'>): void {
  if (source?.nodeId && !aiToolOf(id)?.takesNoPicture) openTool(id, { source, boardId });
  else openTool(id, boardId && !readToolState(id).source?.boardId ? { boardId } : {});
}

/** Returns true for results on a board whose settings can be opened. */
export function canReopen({ data }: BoardNode): boolean {
  const made = readGeneration(data);
  return made ? canReopenTool(aiToolOf(made.tool)) : textIn(data.historyId) !== '';
}

export async function reopenResult(boardId: ProjectId, { data }: BoardNode): Promise<void> {
  const made = readGeneration(data);
  if (!made) return reopenEntry(textIn(data.historyId), boardId);
  const { tool, source, settings } = made;
  openTool(tool, { settings, boardId, source: source && { ...source, name: '', boardId } });
}

export async function reopenEntry(listed: HistoryEntry | string, inBoardId?: string): Promise<void> {
  const isWanted = beginOpening();
  let entry: HistoryEntry | null;
  try {
    entry = await readWholeEntry(listed, inBoardId);
  } catch (error) {
    reportUnreadSettings(error);
    return;
  }
  if (!isWanted()) return;
  const tool = entry && toolOfEntry(entry);
  if (!entry || !tool || !canReopenTool(tool)) {
    addToast({ type: 'warning', message: textOf('aiTools:result.notRestored') });
    return;
  }
  const { boardId } = entry;
  const state = stateOfEntry(tool, entry);
  // The user wants to change the settings, so the page shows the source with its selections. Without one, the result is
  // all there is to show.
  // By default, the result of a deleted project is repeated for the current one.
  const place = boardId && isKnown(boardId) ? { boardId } : {};
  openTool(tool.id, { ...state, ...place, shown: state.source ? null : { kind: 'entry', entry } });
}

/** Replaces the settings of the page by those of the entry that it shows. */
export async function editShownEntry(tool: AiTool, listed: HistoryEntry): Promise<void> {
  const { settings } = readToolState(tool.id);
  try {
    const entry = await readWholeEntry(listed);
    const now = readToolState(tool.id);
    // The user has changed the settings or opened something else while the entry was loading. Keep the newer work.
    if (now.settings !== settings || now.shown?.kind !== 'entry' || now.shown.entry.id !== listed.id) return;
    if (entry) restoreSettings(tool.id, { ...stateOfEntry(tool, entry), shown: null });
    else addToast({ type: 'warning', message: textOf('aiTools:result.notRestored') });
  } catch (error) {
    reportUnreadSettings(error);
  }
}

/** Tells the user that the settings exist, but can't be loaded now. The page must keep its current settings. */
export function reportUnreadSettings(error: unknown): void {
  console.warn('[ai] the settings of a result could not be read:', messageOf(error));
  addToast({ type: 'error', message: textOf('aiTools:result.settingsNotLoaded') });
}

/**
 * Reads the whole entry. Lists of the account don't contain the options with the settings. Lists of a team do, so those
 * entries are returned unchanged. Returns null if the entry was deleted, and rejects if it can't be read now. Results on
 * a team's board are in the history of the team.
 */
export async function readWholeEntry(listed: HistoryEntry | string, inBoardId?: string): Promise<HistoryEntry | null> {
  if (typeof listed !== 'string') return Object.keys(listed.options).length > 0 ? listed : readWholeEntry(listed.id);
  const team = inBoardId ? teamScopeOf(inBoardId) : null;
  return (team && (await getTeamHistoryEntry(team.organizationId, listed))) ?? getHistoryEntryById(listed);
}

/**
 * The history of a team doesn't contain all settings, for example the side views of a 3D model. The result on the board
 * does.
 */
function stateOfEntry(tool: AiTool, entry: HistoryEntry): Pick<ToolState, 'settings' | 'source'> {
  const board = namesTeamBoard(entry.boardId) ? openBoards.get(entry.boardId ?? '')?.board : null;
  const result = board?.store.getState().content.nodes.find(({ data }) => data.historyId === entry.id);
  const made = result && readGeneration(result.data);
  const settings = made?.tool === tool.id ? made.settings : tool.restore?.(entry);
  return { settings: settings ?? {}, source: sourceOfEntry(entry) };
}

function isKnown(boardId: ProjectId): boolean {
  return findBoard(projects.store.getState().projects, boardId) !== null;
}

/** Pictures of teams, and pictures of other users on a shared board, can only be read through their board. */
export function sourceOfEntry(entry: HistoryEntry): SourcePicture | null {
  const { sourceAssetId, sourceNodeId = null, boardId = null } = entry;
  return sourceAssetId
    ? { assetId: sourceAssetId, name: nameOfEntry(entry), boardId, nodeId: boardId && sourceNodeId }
    : null;
}
