/** The functions that the drawing thread provides. */
import { type ConvertedFormat, convertModel } from './convertModel.ts';
import { draw } from './draw.ts';
import { drawFurniture } from './drawFurniture.ts';
import { describeFurniture, makeFurnitureModel } from './furniture3d/furnitureModel.ts';
import { drawMaterial } from './materials/drawMaterial.ts';
import { readPicture } from './pictures.ts';
import { readScene, segmentScene } from './scene.ts';

/**
 * The types below are derived from this object, so a function added here also extends the
 * permitted names and results.
 */
export const operations = {
  draw,
  drawMaterial,
  drawFurniture,
  makeFurnitureModel,
  describeFurniture,
  convertModel: async (glb: Uint8Array, format: ConvertedFormat) => convertModel(glb, format),
  // Uses the same long edge as `segment`, so both work on a picture of the same size.
  look: async (picture: Uint8Array) => readScene(await readPicture(picture, { longEdge: 1024 })),
  segment: async (picture: Uint8Array, boxes: readonly (readonly number[] | null)[]) =>
    segmentScene(await readPicture(picture, { longEdge: 1024 }), boxes),
};

export type Operations = typeof operations;
export type Operation = keyof Operations;
/**
 * Unwraps promises, so it names the value that a caller has after awaiting.
 */
export type Result<Name extends Operation> = Awaited<ReturnType<Operations[Name]>>;
