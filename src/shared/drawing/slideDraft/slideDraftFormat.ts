/** The format in which external AI programs create slides on a board. */
import { deepFreeze } from '../../records/exactRecord.ts';
import type { DrawingBackground } from '../drawingDocumentRepository.ts';
import type { ChromePageNumber } from '../pageChrome.ts';
import { type NamedPagePreset, PAGE_PRESETS } from '../pageSetup.ts';

export const SLIDE_DRAFT_FORMAT = 'tarvexbrd.slides.v1';

/** Lengths are in UTF-16 code units. */
export const SLIDE_DRAFT_LIMITS = Object.freeze({
  pages: 50,
  elementsPerPage: 80,
  textChars: 4000,
  imagesPerPage: 64,
  /** The maximum for a drawing document. */
  imagesPerDocument: 1000,
  tableRows: 20,
  tableColumns: 20,
  tableCellChars: 1000,
  titleChars: 200,
  textRuns: 200,
  errors: 50,
});

export const SLIDE_DRAFT_PAGE_SIZES: Readonly<Record<NamedPagePreset, { width: number; height: number }>> = deepFreeze({
  widescreen: PAGE_PRESETS.widescreen,
  'a4-landscape': PAGE_PRESETS['a4-landscape'],
  'a4-portrait': PAGE_PRESETS['a4-portrait'],
  'a3-landscape': PAGE_PRESETS['a3-landscape'],
  'a3-portrait': PAGE_PRESETS['a3-portrait'],
  square: PAGE_PRESETS.square,
});

/** The fonts that the text controls of the drawing editor offer. */
export const SLIDE_DRAFT_FONTS = Object.freeze({
  Pretendard: "'Pretendard', sans-serif",
  'Malgun Gothic': '"Malgun Gothic", sans-serif',
  Arial: 'Arial, sans-serif',
  Verdana: 'Verdana, sans-serif',
  Georgia: 'Georgia, serif',
  'Courier New': '"Courier New", monospace',
  System: 'sans-serif',
});

export const SLIDE_DRAFT_SHAPES = Object.freeze(['rect', 'roundRect', 'ellipse', 'triangle', 'diamond'] as const);

/** Alternating lengths of dashes and gaps, in multiples of the stroke width. */
export const SLIDE_DRAFT_DASHES = deepFreeze({
  solid: [],
  dash: [4, 3],
  dot: [1, 3],
  dashDot: [4, 3, 1, 3],
});

export type SlideDraftFont = keyof typeof SLIDE_DRAFT_FONTS;
export type SlideDraftDash = keyof typeof SLIDE_DRAFT_DASHES;

interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** Properties that are missing are inherited from the element. */
export interface SlideDraftRun {
  text: string;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  color?: string;
  size?: number;
}

export interface SlideDraftText extends Omit<Box, 'h'> {
  kind: 'text';
  /** Null means that the height depends on the text. */
  h: number | null;
  text: string;
  runs: SlideDraftRun[] | null;
  font: SlideDraftFont;
  size: number;
  color: string;
  align: 'left' | 'center' | 'right';
  bold: boolean;
  italic: boolean;
  underline: boolean;
  valign: 'top' | 'middle' | 'bottom';
  lineHeight: number | null;
  angle: number;
}

export interface SlideDraftTable extends Box {
  kind: 'table';
  rows: string[][];
  columnWidths: number[] | null;
  header: boolean;
  font: SlideDraftFont;
  fontSize: number;
  color: string;
}

export interface SlideDraftImage extends Box {
  kind: 'image';
  assetId: string;
  fit: 'contain' | 'fill';
  angle: number;
}

export interface SlideDraftShape extends Box {
  kind: 'shape';
  shape: (typeof SLIDE_DRAFT_SHAPES)[number];
  /** The color of the border, also used for the fill if that has no color. */
  color: string;
  fill: boolean;
  fillColor: string | null;
  strokeWidth: number;
  dash: SlideDraftDash;
  angle: number;
}

interface Stroke {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
  color: string;
  strokeWidth: number;
}

export interface SlideDraftLine extends Stroke {
  kind: 'line';
  dash: SlideDraftDash;
}

export interface SlideDraftArrow extends Stroke {
  kind: 'arrow';
}

export type SlideDraftElement =
  SlideDraftText | SlideDraftTable | SlideDraftImage | SlideDraftShape | SlideDraftLine | SlideDraftArrow;

export interface SlideDraftPage {
  title: string;
  elements: SlideDraftElement[];
}

export interface NormalizedSlideDraft {
  format: typeof SLIDE_DRAFT_FORMAT;
  title: string;
  pageSetup: NamedPagePreset;
  pageSize: { width: number; height: number };
  background: Pick<DrawingBackground, 'preset' | 'color'> | null;
  master: { documentTitle: boolean; pageNumber: false | ChromePageNumber['format'] };
  pages: SlideDraftPage[];
  /** The images of all pages, in the order in which they first appear. */
  assetIds: string[];
}
