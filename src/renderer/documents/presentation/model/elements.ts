/** A slide as the screens show it and as the writer puts it back into the file. */
import type {
  Fill,
  GlowEffect,
  LineStyle,
  PictureAdjustments,
  ReflectionEffect,
  Scene3d,
  ShadowEffect,
  Sides,
} from './appearance.ts';
import type { ChartModel } from './chart.ts';
import type { TableElement } from './table.ts';
import type { TextBody } from './text.ts';

export interface PptxSlideModel {
  /** The slide part's path in the package. */
  path: string;
  originalXml: string;
  /** With the texts and gaps of the elements between them, these two give `originalXml` again. */
  bodyPrefix: string;
  bodySuffix: string;
  elements: SlideElement[];
  layoutPath?: string;
  masterPath?: string;
  background?: Fill;
  /** The background is the slide's own, not one of its layout, master or theme. */
  bgOwn?: boolean;
  masterSpHidden?: boolean;
  /** What the layout and the master show behind the slide. */
  decorations?: SlideElement[];
  /** Set by whoever changes the list of elements. */
  structureDirty?: boolean;
}

export interface ElementAnchor {
  /** The place among the top-level elements of the slide; negative for what stands nowhere in its text. */
  spIndex: number;
  originalXml: string;
  /** Start and end in the slide's `originalXml`. */
  range: [number, number];
  /** The text up to the next element, unless there is none. */
  gapAfter?: string;
}

export interface Box {
  x: number;
  y: number;
  cx: number;
  cy: number;
}

export interface ElementTransform {
  offset: Box;
  rot: number;
  flipH: boolean;
  flipV: boolean;
}

export type SlideElement =
  ShapeElement | PictureElement | GroupElement | ChartElement | TableElement | PassthroughElement;

export interface ElementBase {
  /** New at each reading. */
  id: string;
  anchor: ElementAnchor;
  transform: ElementTransform;
  name?: string;
  /** The file's own id, of elements in groups. */
  nvId?: string;
  /** Set by whoever changes the element. */
  dirty?: boolean;
}

/** Preset outlines have a name and numbers that adjust them, other outlines are paths. */
export interface ElementGeometry {
  presetGeometry?: string;
  adjust?: Record<string, number>;
  customGeometry?: CustomGeometry;
}

/** SVG path data in the shape's own box, each for another use. */
export interface CustomGeometry {
  path?: string;
  fillPath?: string;
  strokePath?: string;
}

export interface ElementEffects {
  stroke?: LineStyle;
  shadow?: ShadowEffect;
  glow?: GlowEffect;
  reflection?: ReflectionEffect;
  scene3d?: Scene3d;
  softEdge?: number;
}

export interface ShapeElement extends ElementBase, ElementGeometry, ElementEffects {
  /** A "text" is drawn without an outline of its own. */
  type: 'text' | 'shape';
  placeholder?: string;
  txBox?: boolean;
  noGeometry?: boolean;
  fill?: Fill;
  /** The slide's background shows through, whatever lies between. */
  useBgFill?: boolean;
  fillOverlay?: Fill;
  text?: TextBody;
  /** Of connectors: the shapes at both ends. */
  connection?: { start?: ConnectionEnd; end?: ConnectionEnd };
}

export interface ConnectionEnd {
  id: number;
  idx: number;
}

export interface PictureElement extends ElementBase, ElementGeometry, ElementEffects, PictureAdjustments {
  type: 'picture';
  descr?: string;
  /** The package path of the picture; empty when the file names none. */
  mediaRef: string;
  /** The shares that are cut off. */
  srcRect?: Sides;
  tile?: boolean;
  opacity?: number;
  media?: { kind: 'video' | 'audio'; target?: string; external?: boolean };
  fill?: Fill;
  model3d?: { target?: string; rot: { ax: number; ay: number; az: number } };
}

export interface GroupElement extends ElementBase {
  type: 'group';
  children: SlideElement[];
  /** The space in which the children have their places. */
  childOffset?: Box;
}

export interface ChartElement extends ElementBase {
  type: 'chart';
  descr?: string;
  chart: ChartModel;
  /** Shapes that are drawn over the chart. */
  userShapes?: ShapeElement[];
}

/** Stands for a piece of the file that nobody edits here and that is written back as it was. */
export interface PassthroughElement extends ElementBase {
  type: 'passthrough';
  kind: 'unknown' | 'table' | 'chart' | 'smartart' | 'ole';
  /** Nothing is shown in its place. */
  noChip?: boolean;
  previewShapes?: ShapeElement[];
  previewPicture?: PictureElement;
}
