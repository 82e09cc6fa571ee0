/** The built-in tools of every board. */
import {
  Frame,
  Hand,
  ImagePlus,
  MousePointer2,
  Pencil,
  Shapes,
  Spline,
  Stamp,
  StickyNote,
  Table,
  Type,
} from 'lucide-react';
import { SELECT_TOOL } from '../canvas/canvas.ts';
import { chooseAndAddFiles } from '../clipboard/files.ts';
import { connectOr } from '../gestures/connectGesture.ts';
import { beginDraw } from '../gestures/drawGesture.ts';
import { drawLineOr } from '../gestures/lineGesture.ts';
import { placesNode } from '../gestures/placeGesture.ts';
import { beginSelect } from '../gestures/selectGesture.ts';
import type { BoardTool } from './boardTool.ts';
import { chosenPreset, newArrow, newFrame, newShape, newSticker, newSymbol, newTable, newText } from './newNodes.ts';
import { FrameOptions, PenOptions, ShapeOptions, StickerOptions, SymbolOptions } from './ToolOptionPanels.tsx';

export const CORE_TOOLS: readonly BoardTool[] = [
  {
    id: SELECT_TOOL,
    label: 'canvas:tools.select',
    icon: MousePointer2,
    shortcut: 'V',
    gesture: beginSelect,
    readOnly: true,
  },
  { id: 'hand', label: 'canvas:tools.hand', icon: Hand, shortcut: 'H', cursor: 'grab', readOnly: true },
  {
    id: 'text',
    label: 'canvas:tools.text',
    icon: Type,
    shortcut: 'T',
    cursor: 'text',
    ...placesNode(newText),
  },
  {
    id: 'sticker',
    label: 'canvas:tools.sticker',
    icon: StickyNote,
    shortcut: 'S',
    cursor: 'crosshair',
    ...placesNode(newSticker),
    Options: StickerOptions,
  },
  {
    id: 'pen',
    label: 'canvas:tools.pen',
    icon: Pencil,
    group: 'draw',
    shortcut: 'P',
    cursor: 'crosshair',
    gesture: beginDraw,
    Options: PenOptions,
  },
  {
    id: 'shape',
    label: 'canvas:tools.shape',
    icon: Shapes,
    group: 'draw',
    shortcut: 'R',
    cursor: 'crosshair',
    create: newShape,
    gesture: drawLineOr(newShape, placesNode(newShape).gesture),
    Options: ShapeOptions,
  },
  {
    id: 'connect',
    label: 'canvas:tools.connect',
    icon: Spline,
    group: 'draw',
    shortcut: 'L',
    cursor: 'crosshair',
    gesture: connectOr(drawLineOr(newArrow, placesNode(newArrow).gesture)),
  },
  {
    id: 'picture',
    label: 'canvas:tools.picture',
    icon: ImagePlus,
    shortcut: 'I',
    run: (canvas) => void chooseAndAddFiles(canvas),
  },
  {
    id: 'frame',
    label: 'canvas:tools.frame',
    icon: Frame,
    shortcut: 'F',
    cursor: 'crosshair',
    ...placesNode(newFrame, () => chosenPreset()?.ratio ?? null),
    Options: FrameOptions,
  },
  {
    id: 'table',
    label: 'canvas:tools.table',
    icon: Table,
    group: 'insert',
    shortcut: 'B',
    cursor: 'crosshair',
    ...placesNode(newTable),
  },
  {
    id: 'symbol',
    label: 'canvas:tools.symbol',
    icon: Stamp,
    group: 'insert',
    shortcut: 'Y',
    cursor: 'crosshair',
    ...placesNode(newSymbol),
    Options: SymbolOptions,
  },
];
