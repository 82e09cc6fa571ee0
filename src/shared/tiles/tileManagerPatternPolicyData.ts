/** The tile patterns and their rules, the options of all tile settings, and the default settings. */

export type TileAxis = 'cols' | 'rows';
export type RunningOrientation = 'horizontal' | 'vertical';

export interface TileManagerPatternPolicy<Id extends string = string> {
  readonly id: Id;
  readonly family: string;
  /** True if the texture must be applied to each tile separately, because the pattern would otherwise be invisible. */
  readonly fitEachTileOnly: boolean;
  readonly forcedRunningOrientation: RunningOrientation | null;
  /** How far every second row is shifted, as a fraction of a tile. Without it, the setting is used. */
  readonly fixedRunningOffsetRatio?: number;
  /**
   * Alternating rows or columns must be repeated completely. Otherwise there would be a visible seam when the image is
   * repeated.
   */
  readonly repeatLock?: {
    readonly multiple: number;
    readonly axes?: readonly TileAxis[];
    readonly axisByOrientation?: Readonly<Record<RunningOrientation, TileAxis>>;
  };
  /** The number of rows is calculated from the columns, because the tiles have a fixed shape. */
  readonly linkedCounts?: {
    readonly sourceAxis: TileAxis;
    readonly targetAxis: TileAxis;
    readonly numerator: number;
    readonly denominator: number;
  };
}

type Rules = Partial<Omit<TileManagerPatternPolicy, 'id' | 'family'>>;

const OWN_TILES: Rules = { fitEachTileOnly: true };
const EVEN_CELLS: Rules = { repeatLock: { multiple: 2, axes: ['cols', 'rows'] } };
const EVERY_OTHER_ROW: Rules = {
  forcedRunningOrientation: 'horizontal',
  repeatLock: { multiple: 2, axes: ['rows'] },
};
const EVERY_OTHER_COLUMN: Rules = {
  forcedRunningOrientation: 'vertical',
  repeatLock: { multiple: 2, axes: ['cols'] },
};
const THREE_COLUMNS: Rules = { repeatLock: { multiple: 3, axes: ['cols'] } };

const patterns = [
  pattern('grid', 'grid'),
  pattern('diamond', 'diamond', OWN_TILES),
  pattern('checkerboard', 'checkerboard', { ...OWN_TILES, ...EVEN_CELLS }),
  pattern('stack-bond', 'stack'),
  pattern('stacked-vertical', 'stack'),
  pattern('running-bond', 'running', EVERY_OTHER_ROW),
  pattern('one-third-offset', 'running', {
    fixedRunningOffsetRatio: 1 / 3,
    repeatLock: { multiple: 2, axisByOrientation: { horizontal: 'rows', vertical: 'cols' } },
  }),
  pattern('running-bond-vertical', 'running', EVERY_OTHER_COLUMN),
  pattern('half-running', 'running', { ...EVERY_OTHER_ROW, fixedRunningOffsetRatio: 1 / 2 }),
  pattern('half-running-vertical', 'running', { ...EVERY_OTHER_COLUMN, fixedRunningOffsetRatio: 1 / 2 }),
  pattern('step-ladder', 'step-ladder', THREE_COLUMNS),
  pattern('herringbone', 'herringbone', OWN_TILES),
  pattern('double-herringbone', 'herringbone', OWN_TILES),
  pattern('chevron', 'chevron', OWN_TILES),
  pattern('hexagonal', 'hexagonal', {
    ...OWN_TILES,
    // Regular hexagons need the square root of 3. 26/15 results in the same number of rows for all available columns.
    linkedCounts: { sourceAxis: 'cols', targetAxis: 'rows', numerator: 26, denominator: 15 },
  }),
  pattern('block-herringbone', 'module'),
  pattern('basket-weave', 'module', EVEN_CELLS),
  pattern('chantilly', 'module', EVEN_CELLS),
  pattern('mosaic', 'module', EVEN_CELLS),
  pattern('double-basket-weave', 'module', EVEN_CELLS),
  pattern('windmill', 'module'),
  pattern('wood-flooring', 'wood', THREE_COLUMNS),
];

export type TilePatternId = (typeof patterns)[number]['id'];

export const tileManagerPatternPolicyData = {
  /** How the texture is applied, with the text keys of each option. */
  tileModes: [
    {
      id: 'general',
      labelKey: 'tools:texture.tileModes.general.label',
      titleKey: 'tools:texture.tileModes.general.title',
    },
    {
      id: 'fit-each-tile',
      labelKey: 'tools:texture.tileModes.fit-each-tile.label',
      titleKey: 'tools:texture.tileModes.fit-each-tile.title',
    },
  ],
  mappingModes: ['general', 'fit-each-tile'],
  textureRotationModes: ['none', 'random-90', 'random-180'],
  textureRotations: [0, 90, 180, 270],
  runningOrientations: ['horizontal', 'vertical'],
  outputSizes: [1024, 2048],
  /** The length of a plank divided by its width. */
  herringboneAspectRatioOptions: [2, 3, 4, 5, 6, 8],
  /** Only even numbers, because the pattern then repeats without a seam for every aspect ratio. */
  herringboneTileCountOptions: [2, 4, 6, 8, 10, 12],
  defaultSettings: {
    tileCols: 2,
    tileRows: 2,
    offsetX: 0,
    offsetY: 0,
    mappingMode: 'fit-each-tile',
    groutEnabled: true,
    groutSize: 4,
    groutColor: '#d5d1c8',
    groutPattern: 'grid',
    groutCols: 4,
    groutRows: 4,
    groutOverlayEnabled: false,
    groutOverlayOpacity: 0.35,
    textureScale: 1,
    outputSize: 2048,
    textureRotation: 0,
    textureRotationMode: 'none',
    brightnessVariation: 0,
    variationSeed: 0,
    herringboneAspectRatio: 4,
    herringboneTileCount: 4,
    runningOffsetRatio: 0.5,
    runningOrientation: 'horizontal',
  },
  patterns,
} as const;

function pattern<Id extends string>(id: Id, family: string, rules: Rules = {}): TileManagerPatternPolicy<Id> {
  return { id, family, fitEachTileOnly: false, forcedRunningOrientation: null, ...rules };
}
