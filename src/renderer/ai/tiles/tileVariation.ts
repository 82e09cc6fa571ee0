/**
 * Pseudorandom variations for single tiles. The same seed always creates the same picture, also on another computer.
 */
import type { TilePiece } from '../../../shared/tiles/tileLayout.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';

const QUARTER = Math.PI / 2;
const [DARKEST, BRIGHTEST] = [0.2, 2];

/** Returns a number from 0 to 1. */
export function tileVariationHash(key: string, seed: number): number {
  const text = `${seed}:${key}`;
  let hash = 0;
  for (let index = 0; index < text.length; index += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return Math.abs(Math.sin(hash || 1) * 43_758.5453) % 1;
}

export interface TileVariation {
  /** The rotation of the texture relative to the tile, in radians. */
  turn: number;
  /** The brightness factor. */
  brightness: number;
  /** The offset, in repetitions of the texture. */
  shift: { x: number; y: number };
  /** Chooses one of several textures, from 0 to 1. */
  choice: number;
}

export function tileVariationOf(piece: TilePiece, settings: TileManagerSettings): TileVariation {
  const { variationSeed: seed, textureRotationMode: mode, brightnessVariation, groutRandomOffset } = settings;
  const key = piece.variationKey ?? piece.id;
  const hash = tileVariationHash(key, seed);
  const turns = mode === 'random-90' ? Math.floor(hash * 4) : mode === 'random-180' && hash > 0.5 ? 2 : 0;
  const own = Math.min(BRIGHTEST, Math.max(DARKEST, piece.brightness ?? 1));
  const shift = (salt: number) => (groutRandomOffset ? tileVariationHash(`${key}:${salt}`, seed) : 0);
  return {
    turn: turns * QUARTER,
    brightness: own * (1 + (hash - 0.5) * 2 * brightnessVariation),
    shift: { x: shift(11), y: shift(29) },
    choice: tileVariationHash(`${key}:43`, seed),
  };
}
