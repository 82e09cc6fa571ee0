/** The objects that slides are converted to, in the format that drawing pages store. */
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import type { Sides } from '../model/appearance.ts';

/** The point of the object that `left` and `top` refer to. */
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
  /** The id of the shape that this object is moved, copied and deleted with. */
  sornLabelOf?: string;
}

export interface OverlayShadow {
  color: string;
  blur: number;
  offsetX: number;
  offsetY: number;
}

export interface OverlayStroke {
  /** Null for no stroke. */
  stroke: string | null;
  strokeWidth: number;
  strokeDashArray?: number[];
  strokeLineCap?: 'butt' | 'round' | 'square';
  strokeLineJoin?: 'miter' | 'round' | 'bevel';
  /** Scaling the object doesn't change the stroke width. Changing the page size fails if that width is 0. */
  strokeUniform: boolean;
}

/** In pixels from the top left corner of the object's bounding box. */
export type OverlayGradient = {
  colorStops: { offset: number; color: string }[];
  offsetX: number;
  offsetY: number;
  gradientUnits: 'pixels';
} & (
  | { type: 'linear'; coords: Record<'x1' | 'y1' | 'x2' | 'y2', number> }
  | { type: 'radial'; coords: Record<'x1' | 'y1' | 'r1' | 'x2' | 'y2' | 'r2', number> }
);

export interface OverlayPath extends PlacedObject, OverlayStroke {
  type: 'path';
  /** SVG path commands, each as a letter and its coordinates. */
  path: (string | number)[][];
  fill: string | OverlayGradient;
  /** With "evenodd", an outline inside of another one is always a hole, whatever its direction. */
  fillRule?: 'evenodd';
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
  /** The outline of the letters. Null for none. */
  stroke: string | null;
  strokeWidth: number;
  /** Negative values move the text up. */
  deltaY: number;
}

/** `start` and `end` count characters, but not line breaks. */
export interface TextStyleRange {
  start: number;
  end: number;
  style: Partial<OverlayTextStyle>;
}

export interface OverlayText extends PlacedObject, OverlayTextStyle {
  /** Only a "textbox" wraps its lines. */
  type: 'textbox' | 'i-text';
  sornTool: 'text';
  text: string;
  width?: number;
  /** The last line of a "justify-left" paragraph is not stretched. */
  textAlign: 'left' | 'center' | 'right' | 'justify-left';
  lineHeight: number;
  /** In thousandths of the font size. */
  charSpacing: number;
  /** Whether lines may break inside words. */
  splitByGrapheme: boolean;
  styles: TextStyleRange[];
}

/** A picture whose file has not been added to the document yet. `placePicture` then creates the stored object. */
export interface ImportedPicture extends PlacedObject {
  type: 'imported-picture';
  /** The package path of the file. */
  mediaRef: string;
  width: number;
  height: number;
  /** In fractions of the picture. */
  crop?: Sides;
  opacity: number;
  /** In page pixels. */
  shadow?: OverlayShadow;
  /** The outline as SVG path data, in fractions of the box. */
  mask?: string;
}

export interface OverlayTable extends PlacedObject {
  type: 'table';
  sornTool: 'table';
  sornTable: TableModel;
  width: number;
  height: number;
}

/** Objects that are selected and moved together until the user ungroups them. Their positions are those on the page. */
export interface ImportedGroup extends Pick<PlacedObject, 'id' | 'sornLabelOf'> {
  type: 'imported-group';
  objects: (Omit<OverlayPath, 'id'> | Omit<OverlayText, 'id'>)[];
}

export type ImportedObject = OverlayPath | OverlayText | ImportedPicture | OverlayTable | ImportedGroup;
