/**
 * The properties of a node's `data` that several kinds share. For other properties, each kind has a reader and a type
 * next to its view, such as `shapeOf` and `ShapeData`. Always use them, so that a misspelled key does not compile.
 */
import type { BoardNode } from '../../../shared/board/model.ts';
import { plainColorOf } from './colors.ts';

// These are types because interfaces are not assignable to `PlainRecord`.
export type CommonData = {
  label: string;
  locked: boolean;
  opacity: number;
  /** The stacking order among nodes of the same frame, or among top-level nodes. */
  layerOrder: number;
  /** In degrees; always a multiple of 90. */
  rotation: number;
};

export function opacityOf({ data }: BoardNode): number {
  return typeof data.opacity === 'number' ? data.opacity : 1;
}

/** The background of text and shape nodes. */
export type FillData = {
  /** Empty if there is no background. */
  bgColor: string;
  bgOpacity: number;
};

export function fillOf({ data }: BoardNode): FillData {
  return { bgColor: plainColorOf(data.bgColor), bgOpacity: typeof data.bgOpacity === 'number' ? data.bgOpacity : 1 };
}
