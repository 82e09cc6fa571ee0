import type { BoardNode } from '../../../../shared/board/model.ts';
import { finiteNumberOf, textOf } from '../../../../shared/records/looseValues.ts';

export type FrameData = {
  label: string;
  /** An index into `FRAME_COLORS`. */
  colorIdx: number;
  /** Empty for frames that were created before presets existed. */
  presetId: string;
};

/** The first entry is a frame without a color. */
export const FRAME_COLORS = ['', '#8fb0f4', '#86c39a', '#dfb066', '#f08a7e', '#b79ae0'] as const;

export function frameOf({ data }: BoardNode): FrameData {
  const { label, colorIdx, presetId } = data;
  return { label: textOf(label), colorIdx: finiteNumberOf(colorIdx) ?? 0, presetId: textOf(presetId) };
}

export function frameColorOf(node: BoardNode): string {
  return FRAME_COLORS[frameOf(node).colorIdx] ?? '';
}
