/**
 * Fills, lines and effects. Lengths are in EMU (914,400 per inch, 12,700 per point) unless the name ends in `Pt`, angles
 * in 60,000ths of a degree unless it ends in `Deg`. Colors are "#RRGGBB", or "#RRGGBBAA" if they are transparent.
 */

export interface Sides {
  l: number;
  t: number;
  r: number;
  b: number;
}

/** "none" overrides an inherited fill. If the file doesn't mention a fill at all, the `Fill` is undefined. */
export type Fill = { type: 'none' } | SolidFill | GradientFill | ImageFill | PatternFill;

export interface SolidFill {
  type: 'solid';
  color: string;
}

export interface GradientStop {
  /** From 0 to 1. Stops keep the order of the file. */
  pos: number;
  color: string;
}

export interface GradientFill {
  type: 'gradient';
  stops: GradientStop[];
  angle?: number;
  scaled?: boolean;
  path?: 'circle' | 'rect' | 'shape';
  /** Fractions of the shape's size, like `tileRect`. */
  fillTo?: Sides;
  tileRect?: Sides;
}

export interface ImageFill extends PictureAdjustments {
  type: 'image';
  /** The package path of the picture. */
  mediaRef: string;
  mode: 'stretch' | 'tile';
  alpha?: number;
  fillRect?: Sides;
  tile?: { tx: number; ty: number; sx: number; sy: number; algn: string };
}

export interface PatternFill {
  type: 'pattern';
  fg: string;
  bg: string;
  preset: string;
}

export interface PictureAdjustments {
  /** The colors for shadows and highlights. */
  duotone?: [string, string];
  clrChange?: { from: string; to: string };
  /** From -1 to 1. */
  lum?: { bright: number; contrast: number };
  biLevel?: { thresh: number };
}

export interface LineStyle {
  fill: Fill;
  width: number;
  dash?: string;
  cap?: 'flat' | 'round' | 'square';
  join?: 'round' | 'bevel' | 'miter';
  compound?: 'dbl' | 'thickThin' | 'thinThick' | 'tri';
  headEnd?: LineEnd;
  tailEnd?: LineEnd;
}

export type LineEndSize = 'sm' | 'med' | 'lg';

export interface LineEnd {
  type: string;
  w?: LineEndSize;
  len?: LineEndSize;
}

export interface ShadowEffect {
  color: string;
  blurRad: number;
  dist: number;
  dirDeg: number;
  inner?: boolean;
  sx?: number;
  sy?: number;
  kxDeg?: number;
  kyDeg?: number;
  algn?: string;
}

export interface GlowEffect {
  color: string;
  radius: number;
}

export interface ReflectionEffect {
  blurRad: number;
  startA: number;
  endPos: number;
  dist: number;
}

export interface Rotation3d {
  lat: number;
  lon: number;
  rev: number;
}

export interface Scene3d {
  cameraPreset: string;
  cameraRot?: Rotation3d;
  lightRig?: string;
  lightDir?: string;
  lightRot?: Rotation3d;
  extrusionEmu?: number;
  zEmu?: number;
  extrusionColor?: string;
  material?: string;
  bevelTop?: { wEmu: number; hEmu: number; preset: string };
}
