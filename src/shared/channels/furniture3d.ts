/** Small 3D models of furniture from the online library, by item id. */
import type { Call } from './form.ts';

export type FurnitureLamp = 'pendant' | 'floor' | 'table' | 'wall' | 'other';
export type Sides = [width: number, depth: number, height: number];

export interface FurnitureModelFacts {
  /** Only the proportions are relevant. */
  size: Sides;
  lamp?: FurnitureLamp;
  /** The size of the real product. */
  sizeMm?: Sides;
}

export interface FurnitureModelFailure {
  ok: false;
  code: string;
  error: string;
}

export interface Furniture3dCalls {
  'furniture-3d:manifest': Call<
    undefined,
    { ok: true; version: string; items: Record<string, FurnitureModelFacts> } | FurnitureModelFailure
  >;
  'furniture-3d:read-model': Call<
    { itemId: string },
    { ok: true; bytes: Uint8Array<ArrayBuffer> } | FurnitureModelFailure
  >;
}
