/** All tools of the image editor, in the order of the toolbar. Tools of the same group share a button. */
import {
  Blend,
  BoxSelect,
  Brush,
  Circle,
  CircleDashed,
  Crop,
  Eraser,
  Hand,
  Lasso,
  type LucideIcon,
  Minus,
  Move,
  PaintBucket,
  Pentagon,
  Pipette,
  Search,
  Square,
  Stamp,
  Type,
  Wand,
  WandSparkles,
} from 'lucide-react';
import type { StartGesture } from './gesture.ts';
import { LAYER_GESTURES } from './layerTools.ts';
import { startObjectSelect } from './objectSelect.ts';
import { PAINT_GESTURES } from './paintTools.ts';
import { SELECT_GESTURES } from './selectTools.ts';
import { VIEW_GESTURES } from './viewTools.ts';

const GESTURES = {
  ...LAYER_GESTURES,
  ...PAINT_GESTURES,
  ...SELECT_GESTURES,
  ...VIEW_GESTURES,
  objectSelect: startObjectSelect,
};

export type ToolId = keyof typeof GESTURES;

export interface EditorTool {
  id: ToolId;
  icon: LucideIcon;
  /** The shortcut letter. All tools of a group have the same letter; pressing it again selects the next tool. */
  shortcut: string;
  /** "ring" shows the size of the brush. */
  cursor: 'ring' | 'default' | 'crosshair' | 'grab' | 'zoom-in' | 'text';
  start: StartGesture;
}

const entry = (id: ToolId, icon: LucideIcon, shortcut: string, cursor: EditorTool['cursor']): EditorTool => ({
  id,
  icon,
  shortcut,
  cursor,
  start: GESTURES[id],
});

export const TOOL_GROUPS: readonly (readonly EditorTool[])[] = [
  [entry('move', Move, 'V', 'default')],
  [entry('rectSelect', BoxSelect, 'M', 'crosshair'), entry('ellipseSelect', CircleDashed, 'M', 'crosshair')],
  [entry('lasso', Lasso, 'L', 'crosshair'), entry('polygonSelect', Pentagon, 'L', 'crosshair')],
  [entry('wand', Wand, 'W', 'crosshair'), entry('objectSelect', WandSparkles, 'W', 'crosshair')],
  [entry('crop', Crop, 'C', 'crosshair')],
  [entry('eyedropper', Pipette, 'I', 'crosshair')],
  [entry('brush', Brush, 'B', 'ring')],
  [entry('clone', Stamp, 'S', 'ring')],
  [entry('eraser', Eraser, 'E', 'ring')],
  [entry('fill', PaintBucket, 'G', 'crosshair'), entry('gradient', Blend, 'G', 'crosshair')],
  [entry('text', Type, 'T', 'text')],
  [
    entry('rectangle', Square, 'U', 'crosshair'),
    entry('ellipse', Circle, 'U', 'crosshair'),
    entry('line', Minus, 'U', 'crosshair'),
  ],
  [entry('hand', Hand, 'H', 'grab')],
  [entry('zoom', Search, 'Z', 'zoom-in')],
];

const TOOLS = new Map(TOOL_GROUPS.flat().map((tool) => [tool.id, tool]));

export function toolOf(id: ToolId): EditorTool {
  const tool = TOOLS.get(id);
  if (!tool) throw new Error(`There is no tool "${id}".`);
  return tool;
}

/** Returns the next tool with this letter after the current one. */
export function toolForKey(letter: string, current: ToolId): ToolId | undefined {
  const group = TOOL_GROUPS.flat().filter(({ shortcut }) => shortcut === letter);
  const at = group.findIndex(({ id }) => id === current);
  return group[(at + 1) % group.length]?.id;
}
