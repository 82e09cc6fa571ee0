import { describe, expect, it, test } from 'vitest';
import { normalizeTilePatternSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { findTiles, shownWidth } from '../../board/nodes/picture/shownWidth.ts';
import { changeLayout, knownSizeOf, repeatSizeOf, scaleForWidth } from './realSize.ts';
import { LAYING_DEFAULTS, readMaterial, type SurfaceMaterial } from './surfaces.ts';

const SIDE = 480;

/** Draws tiles with light joints on a slightly uneven material. `shift` moves every second row. */
function tiles(columns: number, rows: number, { shift = 0, height = SIDE, joint = 220 } = {}) {
  const data = new Uint8ClampedArray(SIDE * height * 4).fill(255);
  const [wide, high] = [SIDE / columns, height / rows];
  for (let y = 0; y < height; y += 1) {
    for (let x = 0; x < SIDE; x += 1) {
      const row = Math.floor(y / high);
      const across = (x + (row % 2) * shift * wide) % wide;
      const isJoint = Math.min(across, wide - across) < 2 || Math.min(y % high, high - (y % high)) < 2;
      data.fill(isJoint ? joint : 120 + ((x * 7 + y * 13) % 9), (y * SIDE + x) * 4, (y * SIDE + x) * 4 + 3);
    }
  }
  return { data, width: SIDE, height };
}

describe('the width that a picture of tiles shows', () => {
  it.each([
    ['a grid', tiles(4, 4), { width: 0.3, height: 0.3 }, 1.2],
    ['a running bond', tiles(2, 4, { shift: 0.5 }), { width: 0.6, height: 0.3 }, 1.2],
    ['a single tile', tiles(1, 1), { width: 0.6, height: 0.6 }, 0.6],
    ['a wide picture', tiles(4, 2, { height: SIDE / 2 }), { width: 0.25, height: 0.25 }, 1],
    ['planks that are longer than the picture', tiles(1, 14), { width: 2.4, height: 0.171 }, 2.4],
    ['tiles without visible joints', tiles(4, 4, { joint: 124 }), { width: 0.3, height: 0.3 }, null],
  ])('is measured for %s', (_, picture, tile, width) => {
    const shown = shownWidth(picture, tile);
    if (width === null) expect(shown).toBeNull();
    else expect(shown).toBeCloseTo(width, 1);
  });
});

test.each([
  ['a grid', tiles(4, 4), [120, 120], 12],
  ['a running bond', tiles(2, 4, { shift: 0.5 }), [240, 120], 6],
  ['a running bond that ends in the middle of a tile', tiles(1, 2, { shift: 0.5 }), [SIDE, 240], 1],
  ['a single tile', tiles(1, 1), [SIDE, SIDE], 1],
  ['planks that are longer than the picture', tiles(1, 8), [960, 60], 8],
])('finds the tiles without their joints in a picture of %s', (_, picture, [width = 0, height = 0], count) => {
  const found = findTiles(picture, { width, height });
  expect(found).toHaveLength(count);
  for (const tile of found) {
    const shades = Array.from({ length: tile.width * tile.height }, (_, index) => {
      const [x, y] = [tile.x + (index % tile.width), tile.y + Math.floor(index / tile.width)];
      return picture.data[(y * SIDE + x) * 4];
    });
    expect(shades).not.toContain(220);
    expect(tile.width).toBeGreaterThan(Math.min(SIDE, width) - 6);
    expect(tile.height).toBeGreaterThan(height - 6);
  }
});

describe('the size that the user can enter', () => {
  const picture = readMaterial({ assetId: 'photo', widthM: 1.2, heightM: 0.4 }) as SurfaceMaterial;
  const laying = { ...LAYING_DEFAULTS, scale: 0.5 };
  it.each([
    ['a picture', picture, null, { of: 'image', width: 600, height: 200 }],
    [
      'a catalog tile',
      { ...picture, tile: { widthM: 0.3, heightM: 0.4 } },
      null,
      { of: 'tile', width: 150, height: 200 },
    ],
    ['a grid', picture, { groutPattern: 'grid', groutCols: 4, groutRows: 8 }, { of: 'tile', width: 300, height: 150 }],
    ['rotated tiles', picture, { groutPattern: 'herringbone' }, { of: 'pattern', width: 1200, height: 1200 }],
  ])('is the real one for %s', (_, material, settings, expected) => {
    const pattern = settings && normalizeTilePatternSettings(settings);
    expect(knownSizeOf(material, { laying, pattern })).toEqual(expected);
  });

  it.each([
    ['a large tile', { widthM: 1.2, heightM: 1.2 }, 1, [1200, 1200]],
    ['a wide tile', { widthM: 0.6, heightM: 0.3 }, 1, [600, 300]],
    ['a tile with an entered width', { widthM: 0.3, heightM: 0.3 }, 1.5, [450, 450]],
    ['a narrow strip', { widthM: 0.043, heightM: 2.4 }, 1, [43, 2400]],
    ['a picture with an entered width', null, 0.5, [600, 200]],
    ['a picture of unknown size', null, 1, [600, 600]],
  ])('stays the same in every layout of %s', (_, tile, scale, [width, height]) => {
    const material = { ...picture, tile };
    const asPictured = { laying: { ...LAYING_DEFAULTS, scale }, pattern: null, pictureScale: 1 };
    const grid = changeLayout(material, asPictured, normalizeTilePatternSettings({}));
    const shown = knownSizeOf(material, grid);
    expect(shown.of).toBe('tile');
    expect(Math.abs(shown.width - Number(width))).toBeLessThanOrEqual(1);
    expect(Math.abs(shown.height / Number(height) - 1)).toBeLessThan(0.01);
    expect(knownSizeOf(material, changeLayout(material, grid, null))).toEqual(knownSizeOf(material, asPictured));
    if (tile) {
      const entered = { ...grid, laying: { ...grid.laying, scale: scaleForWidth(material, grid, 500) } };
      expect(knownSizeOf(material, changeLayout(material, entered, null)).width).toBe(500);
    }

    const patterns = ['herringbone', 'running-bond', 'stacked-vertical', 'grid'] as const;
    const last = patterns.reduce(
      (layout, groutPattern) =>
        changeLayout(material, layout, normalizeTilePatternSettings({ ...layout.pattern, groutPattern })),
      grid,
    );
    expect(Math.abs(knownSizeOf(material, last).width - shown.width)).toBeLessThanOrEqual(1);
  });

  it('is not contradicted by joints inside the tiles', () => {
    const asPictured = { laying: LAYING_DEFAULTS, pattern: null, pictureScale: 1 };
    const isShifted = (tile: SurfaceMaterial['tile']) =>
      changeLayout({ ...picture, tile }, asPictured, normalizeTilePatternSettings({})).pattern?.groutRandomOffset;
    expect(isShifted({ widthM: 0.3, heightM: 0.4 })).toBe(false);
    expect(isShifted(null)).toBe(true);
  });

  it('is exactly the entered one', () => {
    const material = { ...picture, tile: { widthM: 0.197, heightM: 0.197 } };
    // The slider has set this scale, so the tile is 210.79 mm wide.
    const surface = { laying: { ...LAYING_DEFAULTS, scale: 1.07 }, pattern: null };
    const scale = scaleForWidth(material, surface, 600);
    expect(knownSizeOf(material, { ...surface, laying: { ...LAYING_DEFAULTS, scale } }).width).toBe(600);
  });

  it('keeps the proportions of a picture', () => {
    const { width, height } = repeatSizeOf(picture, { laying, pattern: null });
    expect(width / height).toBeCloseTo(3);
  });
});
