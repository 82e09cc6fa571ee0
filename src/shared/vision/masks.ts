import type { Size } from '../board/model.ts';

/** A selection in a picture. One byte for each pixel, row by row: 0 outside, 255 inside. */
export interface AlphaMask extends Size {
  alpha: Uint8Array<ArrayBuffer>;
}

/** Positions are shares (0 to 1) of the picture's width and height. */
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

/** What the user marked to select a subject. */
export interface SubjectPrompt {
  points: readonly PromptPoint[];
  box?: PromptBox | null;
}

/** A negative mark tells what does not belong to the subject. */
export type PromptKind = 'positive' | 'negative';

/** The kinds of surface that can get another material. */
export const SURFACE_TYPES = ['ceiling', 'wall', 'floor', 'rug', 'glass'] as const;
export type SurfaceType = (typeof SURFACE_TYPES)[number];
