import type { Size } from '../board/model.ts';

/** A selection in an image. Each pixel is one byte, row by row: 0 is outside, 255 inside. */
export interface AlphaMask extends Size {
  alpha: Uint8Array<ArrayBuffer>;
}

/** Positions are fractions of the image's width and height. */
export interface PromptPoint {
  kind: PromptKind;
  xRatio: number;
  yRatio: number;
}

export interface PromptBox {
  x1Ratio: number;
  y1Ratio: number;
  x2Ratio: number;
  y2Ratio: number;
}

/** The points and box with which the user has selected an object. */
export interface SubjectPrompt {
  points: readonly PromptPoint[];
  box?: PromptBox | null;
}

/** "negative" marks areas that don't belong to the object. */
export type PromptKind = 'positive' | 'negative';

/** The surfaces whose material can be changed. */
export const SURFACE_TYPES = ['ceiling', 'wall', 'floor', 'rug', 'glass'] as const;
export type SurfaceType = (typeof SURFACE_TYPES)[number];
