/** The table of the board's tools. Whoever builds a tool adds its line here and needs no other list. */
import {
  FileText,
  Frame,
  Hand,
  ImagePlus,
  LibraryBig,
  type LucideIcon,
  MessageCirclePlus,
  MousePointer2,
  Pencil,
  Shapes,
  Sparkles,
  Spline,
  Stamp,
  StickyNote,
  Table,
  Type,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { toggleDock } from '../../ai/board/generateDock.ts';
import { writeNewNote } from '../../documents/pages/card/noteCards.ts';
import { openLibrary } from '../../library/openLibrary.ts';
import type { TextKey } from '../../locales/index.ts';
import { type BoardCanvasCore, SELECT_TOOL } from '../canvas/canvas.ts';
import { bringChosenFiles } from '../clipboard/files.ts';
import { beginConnect } from '../gestures/connectGesture.ts';
import { beginDraw } from '../gestures/drawGesture.ts';
import type { BeginGesture } from '../gestures/gesture.ts';
import { placeWith } from '../gestures/placeGesture.ts';
import { beginSelect } from '../gestures/selectGesture.ts';
import { beginComment, COMMENT_TOOL } from '../reviews/reviewDesk.ts';
import { chosenPreset, newFrame, newShape, newSticker, newSymbol, newTable, newText } from './newNodes.ts';
import { FrameOptions, PenOptions, ShapeOptions, StickerOptions, SymbolOptions } from './ToolOptionPanels.tsx';

export interface BoardTool {
  id: string;
  label: TextKey;
  icon: LucideIcon;
  /** One key, pressed without others. */
  shortcut?: string;
  /** What a press on the board begins while the tool is chosen. */
  gesture?: BeginGesture;
  cursor?: string;
  /** Shown beside the rail while the tool is chosen. */
  Options?: ComponentType;
  /** For a tool that does its work at once and is never chosen. */
  run?: (canvas: BoardCanvasCore) => void;
  /** Only looks, so it works on boards that may not be changed. */
  readOnly?: true;
  /** The tool works through this channel of the program. */
  appOnlyChannel?: string;
}

export const BOARD_TOOLS: readonly BoardTool[] = [
  {
    id: SELECT_TOOL,
    label: 'canvas:tools.select',
    icon: MousePointer2,
    shortcut: 'V',
    gesture: beginSelect,
    readOnly: true,
  },
  { id: 'hand', label: 'canvas:tools.hand', icon: Hand, shortcut: 'H', cursor: 'grab', readOnly: true },
  { id: 'text', label: 'canvas:tools.text', icon: Type, shortcut: 'T', cursor: 'text', gesture: placeWith(newText) },
  {
    id: 'sticker',
    label: 'canvas:tools.sticker',
    icon: StickyNote,
    shortcut: 'S',
    cursor: 'crosshair',
    gesture: placeWith(newSticker),
    Options: StickerOptions,
  },
  {
    id: 'shape',
    label: 'canvas:tools.shape',
    icon: Shapes,
    shortcut: 'R',
    cursor: 'crosshair',
    gesture: placeWith(newShape),
    Options: ShapeOptions,
  },
  {
    id: 'pen',
    label: 'canvas:tools.pen',
    icon: Pencil,
    shortcut: 'P',
    cursor: 'crosshair',
    gesture: beginDraw,
    Options: PenOptions,
  },
  {
    id: 'connect',
    label: 'canvas:tools.connect',
    icon: Spline,
    shortcut: 'L',
    cursor: 'crosshair',
    gesture: beginConnect,
  },
  {
    id: 'table',
    label: 'canvas:tools.table',
    icon: Table,
    shortcut: 'B',
    cursor: 'crosshair',
    gesture: placeWith(newTable),
  },
  {
    id: 'symbol',
    label: 'canvas:tools.symbol',
    icon: Stamp,
    shortcut: 'Y',
    cursor: 'crosshair',
    gesture: placeWith(newSymbol),
    Options: SymbolOptions,
  },
  {
    id: 'frame',
    label: 'canvas:tools.frame',
    icon: Frame,
    shortcut: 'F',
    cursor: 'crosshair',
    gesture: placeWith(newFrame, () => chosenPreset()?.ratio ?? null),
    Options: FrameOptions,
  },
  {
    id: 'picture',
    label: 'canvas:tools.picture',
    icon: ImagePlus,
    shortcut: 'I',
    run: (canvas) => void bringChosenFiles(canvas),
  },
  {
    id: 'page',
    label: 'canvas:tools.page',
    icon: FileText,
    shortcut: 'N',
    run: (canvas) => void writeNewNote(canvas),
  },
  { id: 'library', label: 'canvas:tools.library', icon: LibraryBig, shortcut: 'A', run: () => openLibrary() },
  {
    id: COMMENT_TOOL,
    label: 'canvas:tools.comment',
    icon: MessageCirclePlus,
    shortcut: 'C',
    cursor: 'crosshair',
    gesture: beginComment,
    readOnly: true,
  },
  { id: 'generate', label: 'canvas:tools.generate', icon: Sparkles, shortcut: 'G', run: toggleDock },
];

export function toolOf(id: string): BoardTool | undefined {
  return BOARD_TOOLS.find((tool) => tool.id === id);
}
