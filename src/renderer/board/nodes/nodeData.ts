/**
 * The parts of a node's `data` that several kinds share. Each kind has a reader and a type for the rest beside its view,
 * such as `shapeOf` and `ShapeData`. Read and change data through them, so that a misspelt key does not compile.
 */
import type { BoardNode } from '../../../shared/board/model.ts';
import { colourOf } from './colours.ts';

// Types, not interfaces: only a type is plain data to the compiler.
export type CommonData = {
  label: string;
  locked: boolean;
  opacity: number;
  /** Among the nodes of the same frame, or of the board itself. */
  layerOrder: number;
  /** In degrees, only in quarter turns. */
  rotation: number;
};

export function opacityOf({ data }: BoardNode): number {
  return typeof data.opacity === 'number' ? data.opacity : 1;
}

/** The background of texts and shapes. */
export type FillData = {
  /** Empty if there is none. */
  bgColor: string;
  bgOpacity: number;
};

export function fillOf({ data }: BoardNode): FillData {
  return { bgColor: colourOf(data.bgColor), bgOpacity: typeof data.bgOpacity === 'number' ? data.bgOpacity : 1 };
}
