/**
 * Creates furniture as 3D models, in the colors of the catalog item. The catalog pictures are rendered from the same
 * models.
 */
import { createHash } from 'node:crypto';
import sharp from 'sharp';
import { darker, lighter, mix } from '../colors.ts';
import { type MaterialLook, paintMaterial } from '../materials/drawMaterial.ts';
import { type Mesh, writeGlb } from '../model.ts';
import { type FurniturePiece, PIECES, SKIN_COLUMNS, SKINS, type Skin } from './pieces.ts';
import { createShaper } from './shapes.ts';

export interface FurnitureLook {
  piece: FurniturePiece;
  main: string;
  wood: string;
  metal: string;
}

/**
 * The texture depends on the colors alone, so it can be shared between pieces.
 */
type Paints = Omit<FurnitureLook, 'piece'>;

/**
 * Rows from top to bottom, with three bytes per pixel and no alpha: `pixels` holds side * side * 3
 * values.
 */
export interface Texture {
  pixels: Uint8Array;
  side: number;
}

/**
 * Width and height of one material's tile, in pixels. Five columns make a texture of 640 by 640.
 */
const CELL = 128;

/**
 * The shape depends only on the piece and the texture only on the colors. Both are cached, so a
 * repeated look costs little more than writing the file.
 */
export async function makeFurnitureModel({ piece, ...paints }: FurnitureLook): Promise<Uint8Array> {
  return writeGlb(shapeFurniture(piece), await textureOf(paints).file);
}

export interface ModelFacts {
  sha256: string;
  bytes: number;
  /** Width, depth and height in meters. */
  size: [number, number, number];
}

/**
 * Returns the checksum, file size and dimensions of each model. The files are not stored: each is generated again when
 * it is first read.
 */
export async function describeFurniture(looks: readonly FurnitureLook[]): Promise<ModelFacts[]> {
  const facts: ModelFacts[] = [];
  // One model after another, so the facts keep the order of the looks.
  for (const look of looks) {
    const model = await makeFurnitureModel(look);
    // The checksum covers the finished bytes. It fits a file generated later only if shapes,
    // painting and encoding give the same bytes again.
    facts.push({
      sha256: createHash('sha256').update(model).digest('hex'),
      bytes: model.length,
      size: sizeOf(shapeFurniture(look.piece)),
    });
  }
  return facts;
}

/**
 * Both corners start at the origin, so the origin counts as part of the model: points between
 * heights 0.2 and 0.9 give a height of 0.9, not 0.7.
 */
function sizeOf({ positions }: Mesh): [number, number, number] {
  const [least, most] = [
    [0, 0, 0],
    [0, 0, 0],
  ];
  positions.forEach((value, index) => {
    const axis = index % 3;
    least[axis] = Math.min(least[axis] ?? 0, value);
    most[axis] = Math.max(most[axis] ?? 0, value);
  });
  const length = (axis: number) => (most[axis] ?? 0) - (least[axis] ?? 0);
  // Positions are stored as x, y, z with y pointing up, so depth is axis 2 and height is axis 1.
  return [length(0), length(2), length(1)];
}

/**
 * The cached meshes are handed out as they are. Callers must only read them, or the change would
 * show in later models of the piece.
 */
const shapes = new Map<FurniturePiece, Mesh>();

export function shapeFurniture(piece: FurniturePiece): Mesh {
  const known = shapes.get(piece);
  if (known) return known;
  // The build function returns nothing; it fills this mesh through the shaper's methods.
  const { mesh, ...shape } = createShaper<Skin>(SKINS, SKIN_COLUMNS);
  PIECES[piece].build({ mesh, ...shape });
  shapes.set(piece, mesh);
  return mesh;
}

/** Textures are cached: many pieces share their colors, and painting a texture is the slowest step. */
const textures = new Map<string, { texture: Texture; file: Promise<Uint8Array> }>();

function textureOf(paints: Paints) {
  // The colors are listed in a fixed order, so the key does not depend on how the object was
  // built.
  const key = JSON.stringify([paints.main, paints.wood, paints.metal]);
  const known = textures.get(key);
  if (known) return known;
  const texture = paintSkins(paints);
  // The promise is stored, not its result, so a second request during the encoding waits for the
  // same work.
  const painted = { texture, file: encode(texture) };
  textures.set(key, painted);
  return painted;
}

/**
 * Full color resolution keeps neighboring tiles from bleeding into each other, which reduced
 * chroma would cause at their edges.
 */
function encode({ pixels, side }: Texture): Promise<Uint8Array> {
  return sharp(pixels, { raw: { width: side, height: side, channels: 3 } })
    .jpeg({ quality: 90, chromaSubsampling: '4:4:4' })
    .toBuffer();
}

export function skinsOf(paints: Paints): Texture {
  return textureOf(paints).texture;
}

function paintSkins({ main, wood, metal }: Paints): Texture {
  // The record type demands an entry for each skin, so a new name in `SKINS` does not compile
  // until it has a look here. An entry holds the surface, the ground color and, if needed, an
  // accent.
  const looks: Readonly<Record<Skin, readonly [MaterialLook['surface'], string, string?]>> = {
    fabric: ['velvet', main],
    softFabric: ['velvet', lighter(main, 0.14)],
    accentFabric: ['velvet', mix(darker(main, 0.35), wood, 0.35)],
    front: ['plaster', main],
    linen: ['velvet', '#e9e2d5'],
    wood: ['wood', wood, darker(wood, 0.22)],
    darkWood: ['wood', darker(wood, 0.45), darker(wood, 0.6)],
    paleWood: ['wood', lighter(wood, 0.16), wood],
    metal: ['brushed', metal],
    stone: ['plaster', '#ddd6ca', '#c9bfae'],
    white: ['plaster', '#f1eee8'],
    dark: ['plaster', '#2d2b29'],
    glow: ['plaster', '#fff0d2'],
    leaf: ['plaster', '#45633f'],
    youngLeaf: ['plaster', '#6a8a55'],
    soil: ['concrete', '#3c2f26'],
    water: ['plaster', '#b9d0d2'],
  };
  // The texture is square, so five columns also mean five rows. The 17 skins fill the first four
  // rows in part, and the unused tiles stay black.
  const side = CELL * SKIN_COLUMNS;
  const pixels = new Uint8Array(side * side * 3);
  SKINS.forEach((skin, index) => {
    const [surface, ground, accent = darker(ground, 0.12)] = looks[skin];
    const look: MaterialLook = {
      surface,
      colors: [ground, accent],
      layout: { name: 'whole', count: [1, 1] },
      joint: ground,
      jointWidth: 0,
      play: 0,
      seed: index + 7,
    };
    const cell = paintMaterial(look, CELL);
    // Skin 7 lands in column 2 of row 1, so its tile starts at pixel 256, 128.
    const [left, top] = [(index % SKIN_COLUMNS) * CELL, Math.floor(index / SKIN_COLUMNS) * CELL];
    // A tile's rows are not adjacent in the wide texture, so they are copied one at a time.
    for (let row = 0; row < CELL; row += 1) {
      pixels.set(cell.subarray(row * CELL * 3, (row + 1) * CELL * 3), ((top + row) * side + left) * 3);
    }
  });
  return { pixels, side };
}
