/** The model of a slide, for showing, editing and writing it back. */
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
  /** `originalXml` is this prefix, all elements with their gaps, and the suffix. */
  bodyPrefix: string;
  bodySuffix: string;
  elements: SlideElement[];
  layoutPath?: string;
  masterPath?: string;
  background?: Fill;
  /** Whether the slide sets the background itself instead of inheriting it. */
  bgOwn?: boolean;
  masterSpHidden?: boolean;
  /** The slide is skipped in presentations. */
  isHidden?: true;
  /** Elements of the layout and the master that show behind the slide. */
  decorations?: SlideElement[];
  /** Set by whoever changes the list of elements. */
  structureDirty?: boolean;
}

export interface ElementAnchor {
  /** The index among the top-level elements of the slide; negative for elements that are not in the slide's XML. */
  spIndex: number;
  originalXml: string;
  /** Start and end in the slide's `originalXml`. */
  range: [number, number];
  /** The text between this element and the next one. */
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
  /** Generated, so it differs each time the slide is read. */
  id: string;
  anchor: ElementAnchor;
  transform: ElementTransform;
  name?: string;
  /** The id in the file. Only set for elements in groups. */
  nvId?: string;
  /** The link of the whole element. See `HyperlinkRels`. */
  hyperlink?: string;
  /** Set by whoever changes the element. */
  dirty?: boolean;
}

/** Either a preset shape with its adjust values, or a custom path. */
export interface ElementGeometry {
  presetGeometry?: string;
  adjust?: Record<string, number>;
  customGeometry?: CustomGeometry;
}

/** SVG path data, relative to the shape's box: filled and stroked, only filled, only stroked. */
export interface CustomGeometry {
  path?: string;
  fillPath?: string;
  strokePath?: string;
  /** The shape has a single path, in which an outline inside of another one is a hole. */
  hasHoles?: true;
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
  /** A "text" is a plain text box, which needs no outline. */
  type: 'text' | 'shape';
  placeholder?: string;
  txBox?: boolean;
  noGeometry?: boolean;
  fill?: Fill;
  /** Filled with the slide's background. */
  useBgFill?: boolean;
  fillOverlay?: Fill;
  text?: TextBody;
  /** Only for connectors: the shapes at both ends. */
  connection?: { start?: ConnectionEnd; end?: ConnectionEnd };
}

export interface ConnectionEnd {
  id: number;
  idx: number;
}

export interface PictureElement extends ElementBase, ElementGeometry, ElementEffects, PictureAdjustments {
  type: 'picture';
  descr?: string;
  /** The package path of the picture; empty if the file has none. */
  mediaRef: string;
  /** The crop, in fractions of the picture. */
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
  /** The coordinate system of the children. */
  childOffset?: Box;
}

export interface ChartElement extends ElementBase {
  type: 'chart';
  descr?: string;
  chart: ChartModel;
  /** Shapes drawn over the chart. */
  userShapes?: ShapeElement[];
}

/** An element that can't be edited here and that is written back unchanged. */
export interface PassthroughElement extends ElementBase {
  type: 'passthrough';
  kind: 'unknown' | 'table' | 'chart' | 'smartart' | 'ole';
  /** Don't show a placeholder for it. */
  noChip?: boolean;
  previewShapes?: ShapeElement[];
  previewPicture?: PictureElement;
}
