/** The current settings of the tools. They apply to all boards and are kept until the window closes. */
import { createStore } from 'zustand/vanilla';
import { FRAME_PRESETS } from '../../../shared/board/nodes/framePresets.ts';
import type { PaperSticker } from '../../../shared/board/nodes/stickers.ts';
import type { ShapeKind } from '../nodes/shape/shapes.ts';
import { NOTE_COLORS } from '../nodes/sticker/noteColors.ts';
import type { PenKind } from '../strokes/flowStrokes.ts';
import type { ToolGroupId } from './toolGroups.ts';

export interface ToolOptions {
  sticker: PaperSticker;
  noteColor: string;
  symbolId: string;
  shape: ShapeKind;
  pen: PenKind;
  penColors: Readonly<Record<PenKind, string>>;
  brushSize: number;
  framePresetId: string;
  /** The last used tool of each group. */
  lastTools: Readonly<Partial<Record<ToolGroupId, string>>>;
}

export const PEN_COLORS = [
  '#e5484d',
  '#f2a33a',
  '#f5d90a',
  '#46a758',
  '#3e7bfa',
  '#8e4ec6',
  '#8d8980',
  '#2c2a27',
  '#ffffff',
] as const;
export const BRUSH_SIZES = [2, 4, 8] as const;

export const toolOptions = createStore<ToolOptions>(() => ({
  sticker: 'note',
  noteColor: NOTE_COLORS[0],
  symbolId: 'view',
  shape: 'rectangle',
  pen: 'pen',
  penColors: { pen: PEN_COLORS[0], highlighter: PEN_COLORS[2] },
  brushSize: BRUSH_SIZES[1],
  framePresetId: FRAME_PRESETS[0]?.id ?? '',
  lastTools: {},
}));
