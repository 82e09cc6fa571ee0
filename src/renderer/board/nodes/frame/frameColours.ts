import type { PlainRecord } from '../../../../shared/board/model.ts';
import { finiteNumberOf } from '../../../../shared/records/looseValues.ts';

/** The first is plain; `colorIdx` of a frame counts in this list. */
export const FRAME_COLOURS = ['', '#8fb0f4', '#86c39a', '#dfb066', '#f08a7e', '#b79ae0'] as const;

export function frameColourOf({ colorIdx }: PlainRecord): string {
  return FRAME_COLOURS[finiteNumberOf(colorIdx) ?? 0] ?? '';
}
