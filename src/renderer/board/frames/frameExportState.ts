/** Stores the frames of the open export dialog. */
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';

export interface FrameExport {
  canvas: BoardCanvasCore;
  frames: readonly SceneItem[];
}

export const frameExport = createStore<{ open: FrameExport | null }>(() => ({ open: null }));

/** Opens the export dialog. Pages are in reading order, and a frame inside another one is part of that page. */
export function openFrameExport(canvas: BoardCanvasCore, selected?: readonly SceneItem[]): void {
  const frames = inReadingOrder(selected ?? outermostFrames(canvas));
  frameExport.setState({ open: { canvas, frames } });
}

function outermostFrames(canvas: BoardCanvasCore): SceneItem[] {
  return canvas.state.getState().scene.frames.filter(({ node }) => !node.parentId);
}

/** Frames form a row if each one is beside all others. Their tops and heights can differ. */
function inReadingOrder(frames: readonly SceneItem[]): SceneItem[] {
  const rows: SceneItem[][] = [];
  for (const frame of frames.toSorted((one, other) => one.y - other.y)) {
    const row = rows.at(-1);
    if (row?.every((upper) => isBeside(upper, frame))) row.push(frame);
    else rows.push([frame]);
  }
  return rows.flatMap((row) => row.toSorted((one, other) => one.x - other.x));
}

/** Frames that were arranged by hand can overlap by this part of their height, and still be below each other. */
const OVERLAP = 0.1;

function isBeside(upper: SceneItem, lower: SceneItem): boolean {
  return upper.y + upper.height - lower.y > Math.min(upper.height, lower.height) * OVERLAP;
}
