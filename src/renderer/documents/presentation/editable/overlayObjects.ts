/** The objects of a drawing page that slides of a presentation become, in the form in which pages store them. */
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';

/** Where an object's `left` and `top` lie on it. */
type OriginX = 'left' | 'center' | 'right';
type OriginY = 'top' | 'center' | 'bottom';

interface PlacedObject {
  id: string;
  left: number;
  top: number;
  originX: OriginX;
  originY: OriginY;
  /** In degrees. */
  angle: number;
  flipX?: boolean;
  flipY?: boolean;
}

export interface OverlayShadow {
  color: string;
  blur: number;
  offsetX: number;
  offsetY: number;
}

export interface OverlayStroke {
  /** Null for none. */
  stroke: string | null;
  strokeWidth: number;
  strokeDashArray?: number[];
  strokeLineCap?: 'butt' | 'round' | 'square';
  strokeLineJoin?: 'miter' | 'round' | 'bevel';
  /** The line keeps its width when the object is enlarged. */
  strokeUniform: true;
}

export interface OverlayPath extends PlacedObject, OverlayStroke {
  type: 'path';
  /** Letters with the coordinates of their points. */
  path: (string | number)[][];
  fill: string;
  shadow?: OverlayShadow;
}

export interface OverlayTextStyle {
  fontFamily: string;
  fontSize: number;
  fontWeight: 'normal' | 'bold';
  fontStyle: 'normal' | 'italic';
  underline: boolean;
  linethrough: boolean;
  fill: string;
  textBackgroundColor: string;
  /** Up is negative. */
  deltaY: number;
}

/** Positions count the characters without line breaks. */
export interface TextStyleRange {
  start: number;
  end: number;
  style: Partial<OverlayTextStyle>;
}

export interface OverlayText extends PlacedObject, OverlayTextStyle {
  /** Only a "textbox" breaks its lines by itself. */
  type: 'textbox' | 'i-text';
  sornTool: 'text';
  text: string;
  width?: number;
  textAlign: 'left' | 'center' | 'right' | 'justify';
  lineHeight: number;
  /** In thousandths of the font size. */
  charSpacing: number;
  /** Breaks lines between any two characters. */
  splitByGrapheme: boolean;
  styles: TextStyleRange[];
}

/** A picture whose file is not yet among those of the document. `placePicture` makes the stored object of it. */
export interface ImportedPicture extends PlacedObject {
  type: 'imported-picture';
  /** The package path of the file. */
  mediaRef: string;
  width: number;
  height: number;
  /** The shares that are cut off. */
  crop?: { l: number; t: number; r: number; b: number };
  opacity: number;
}

export interface OverlayTable extends PlacedObject {
  type: 'table';
  sornTool: 'table';
  sornTable: TableModel;
  width: number;
  height: number;
}

export type ImportedObject = OverlayPath | OverlayText | ImportedPicture | OverlayTable;
