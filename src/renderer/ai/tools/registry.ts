/**
 * The registry of AI tools. A tool is one `AiTool` in `../allTools.ts`; all other code finds it here by its id: the run
 * loop, the menus and the dock of the board, the tool pages, the history and the search. `app` fills the list at start,
 * so that pages can use tools without importing them.
 */

import type { LucideIcon } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { ProductKey } from '../../../shared/ai/featureNameRegistry.ts';
import { readImageFeature } from '../../../shared/ai/generationNamePolicy.ts';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { HistoryFilters } from '../../../shared/channels/history.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { TextKey } from '../../locales/index.ts';
import type { PageEntry, PageProps, ToolRoute } from '../../platform/pages/pageRegistry.ts';
import type { SourcePicture } from '../kit/source/sourcePicture.ts';
import type { Generation } from '../run/waitingNode.ts';
import type { Restore, SubmitTool } from './tool.ts';

export interface AiTool {
  /** Saved with every result, so it must never change. */
  id: string;
  label: TextKey;
  icon: LucideIcon;
  /** Sends the request. Undefined for tools that run in the window. */
  submit?: SubmitTool;
  /** Returns whether a result with these settings can be generated again. By default, all results of `submit` can. */
  canRepeat?: (settings: PlainRecord) => boolean;
  /** The `type` of its history entries, including names that were used in the past. */
  historyTypes: readonly string[];
  /** The features whose results the tool creates. Published results link to the tool by these keys. */
  products?: readonly ProductKey[];
  /** Required if the entries of another tool have the same type. */
  historyFeatures?: readonly string[];
  /** Additional filters for its own history, if the entries of another tool have the same type. */
  historyFilters?: HistoryFilters;
  /**
   * Reads the settings from a history entry with all its options. Results on a board contain their settings, so this is
   * only used for results that were deleted from their board or made by another version.
   */
  restore?: Restore;
  /** The tool only uses a prompt, so it can't be opened with a picture. */
  takesNoPicture?: true;
  /** Its results show another part than their source, so they can't be compared with a divider. */
  changesFraming?: true;
  /** Results of this tool need a board, so they can't be added to the history only. */
  needsBoard?: true;
  /** The page of the tool, at the address `toolRoute(id)`. */
  page?: () => Promise<{ default: ComponentType<PageProps> }>;
  /** For tools that belong to another page, such as the image editor. */
  editor?: ToolEditor;
  /**
   * Returns whether the tool can be used on a board. By default, it can be used wherever the account can generate
   * results.
   */
  isAllowedOn?: (boardId: ProjectId) => boolean;
  /** Returns whether the settings contain reference images or videos, which the server doesn't accept for a team. */
  usesReferences?: (settings: PlainRecord) => boolean;
  /** Additional actions for results on its page. */
  resultActions?: readonly ResultAction[];
  /** Its entry in the AI menu of a selected picture. */
  toolbar?: ToolbarEntry;
  /** Its panel in the dock at the bottom of the board. */
  dock?: DockEntry;
}

export interface ToolEditor {
  open: () => void;
  /** Opens the source of a result with the settings that the result was made with. */
  reopen: (result: { settings: PlainRecord; source: SourcePicture; boardId: ProjectId | null }) => Promise<void>;
}

export interface ResultAction {
  label: TextKey;
  icon: LucideIcon;
  run: (result: { assets: ReadableAssets; assetId: string; name: string }) => void;
}

/**
 * The sections of the AI menu: the content of the picture, its look, new results based on it, and actions for AI
 * results.
 */
export type ToolbarGroup = 'change' | 'adjust' | 'make' | 'result';

export interface ToolbarEntry {
  group: ToolbarGroup;
  label?: TextKey;
  isFor?: (picture: SelectedPicture) => boolean;
  run: (picture: SelectedPicture) => void;
}

/** The picture on the board from which a tool starts. */
export interface SelectedPicture {
  canvas: BoardCanvasCore;
  item: SceneItem;
  assetId: string;
  /** The request that created the picture, if the AI made it. */
  made: Generation | null;
}

export interface DockEntry {
  /** The position in the menu of the dock. */
  order: number;
  Panel: ComponentType<DockPanelProps>;
}

export interface DockPanelProps {
  /** The menu with the other tools of the dock. It must be at the start of the panel's last row. */
  menu: ReactNode;
  close: () => void;
}

let tools: ReadonlyMap<string, AiTool> = new Map();

export function registerAiTools(list: readonly AiTool[]): void {
  tools = new Map(list.map((tool) => [tool.id, tool]));
}

export function allAiTools(): readonly AiTool[] {
  return [...tools.values()];
}

/** Returns null for unknown tools, because a board can contain results of a newer version. */
export function aiToolOf(id: string): AiTool | null {
  return tools.get(id) ?? null;
}

/** Returns whether the settings of its results can be opened. */
export const canReopenTool = (tool: AiTool | null) => Boolean(tool?.page || tool?.editor);

export function toolRoute(id: string): ToolRoute {
  return `ai/${id}`;
}

/** Returns the pages of all tools, for the page registry. */
export function toolPages(list: readonly AiTool[]): Readonly<Record<ToolRoute, PageEntry>> {
  return Object.fromEntries(
    list.flatMap(({ id, label: title, icon, page }) => (page ? [[toolRoute(id), { title, icon, load: page }]] : [])),
  );
}

export function toolOfEntry(entry: HistoryEntry): AiTool | null {
  const candidates = allAiTools().filter(({ historyTypes }) => historyTypes.includes(entry.type));
  if (candidates.length < 2) return candidates[0] ?? null;
  // The server treats "focus and extend" as an image edit, but here it is a separate tool.
  const feature = (entry.focusExtendMode ? 'focusExtend' : readImageFeature(recordOf(entry))) ?? '';
  return candidates.find(({ historyFeatures }) => historyFeatures?.includes(feature)) ?? candidates[0] ?? null;
}
