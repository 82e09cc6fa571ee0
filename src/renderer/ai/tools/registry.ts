/**
 * The AI tools of the program. A tool is one `AiTool` in `../allTools.ts`; everything else finds it here by its id: the
 * run loop, the board's menus and prompt field, the tool pages, the history and the search. `app` fills the list at start,
 * so that pages can ask for tools without importing them.
 */
import type { LucideIcon } from 'lucide-react';
import type { ComponentType, ReactNode } from 'react';
import type { ProductKey } from '../../../shared/ai/featureNameRegistry.ts';
import { readImageFeature } from '../../../shared/ai/generationNamePolicy.ts';
import type { HistoryFilters } from '../../../shared/channels/history.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { SceneItem } from '../../board/canvas/scene.ts';
import type { ReadableAssets } from '../../board/nodes/picture/readPicture.ts';
import type { TextKey } from '../../locales/index.ts';
import type { PageEntry, PageProps, ToolRoute } from '../../platform/pages/pageRegistry.ts';
import type { Generation } from '../run/waitingNode.ts';
import type { Restore, SubmitTool } from './tool.ts';

export interface AiTool {
  /** Saved with every result, so it must never change. */
  id: string;
  label: TextKey;
  icon: LucideIcon;
  /** Sends the request. Tools that work in the window have none. */
  submit?: SubmitTool;
  /** The `type` of its history entries, with every name that they have had. */
  historyTypes: readonly string[];
  /** The features whose results it makes. Published results lead to the tool by them. */
  products?: readonly ProductKey[];
  /** Needed if another tool's entries have the same type. */
  historyFeatures?: readonly string[];
  /** What its own list of entries asks for besides the type, if another tool's entries have the same type. */
  historyFilters?: HistoryFilters;
  /**
   * Reads the settings from a history entry with all its options. Results on a board have their settings saved with them;
   * this is for results that were deleted from their board, or made by another release.
   */
  restore?: Restore;
  /** It starts from words alone, so nobody can continue with a picture in it. */
  takesNoPicture?: true;
  /** Its results need a board, so they can't go into the history only. */
  needsBoard?: true;
  /** Its own page, at the address `toolRoute(id)`. */
  page?: () => Promise<{ default: ComponentType<PageProps> }>;
  /** Whether it may be used for a board. Without a rule, it may be used wherever the account can generate. */
  isAllowedOn?: (boardId: string) => boolean;
  /** What else its page can do with a result. */
  resultActions?: readonly ResultAction[];
  /** Its entry in the AI menu of a selected picture. */
  toolbar?: ToolbarEntry;
  /** Its panel in the dock that floats over the board. */
  dock?: DockEntry;
}

export interface ResultAction {
  label: TextKey;
  icon: LucideIcon;
  run: (result: { assets: ReadableAssets; assetId: string; name: string }) => void;
}

/** A heading in the AI menu: what is in the picture, how it looks, something new, and what only results have. */
export type ToolbarGroup = 'change' | 'adjust' | 'make' | 'result';

export interface ToolbarEntry {
  group: ToolbarGroup;
  label?: TextKey;
  isFor?: (picture: SelectedPicture) => boolean;
  run: (picture: SelectedPicture) => void;
}

/** The picture on the board that a tool starts from. */
export interface SelectedPicture {
  canvas: BoardCanvasCore;
  item: SceneItem;
  assetId: string;
  /** How it was made, if the AI made it. */
  made: Generation | null;
}

export interface DockEntry {
  /** The menu of the dock is sorted by it. */
  order: number;
  Panel: ComponentType<DockPanelProps>;
}

export interface DockPanelProps {
  /** Leads to the other tools of the dock. Belongs at the start of the panel's last row. */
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

/** Returns null for tools of a later release, whose results may be on boards already. */
export function aiToolOf(id: string): AiTool | null {
  return tools.get(id) ?? null;
}

export function toolRoute(id: string): ToolRoute {
  return `ai/${id}`;
}

/** The pages of all tools that have one, for the page registry. */
export function toolPages(list: readonly AiTool[]): Readonly<Record<ToolRoute, PageEntry>> {
  return Object.fromEntries(
    list.flatMap(({ id, label: title, icon, page }) => (page ? [[toolRoute(id), { title, icon, load: page }]] : [])),
  );
}

export function toolOfEntry(entry: HistoryEntry): AiTool | null {
  const candidates = allAiTools().filter(({ historyTypes }) => historyTypes.includes(entry.type));
  if (candidates.length < 2) return candidates[0] ?? null;
  // Focus and extend is an image edit for the server, but a tool of its own here.
  const feature = (entry.focusExtendMode ? 'focusExtend' : readImageFeature(recordOf(entry))) ?? '';
  return candidates.find(({ historyFeatures }) => historyFeatures?.includes(feature)) ?? candidates[0] ?? null;
}
