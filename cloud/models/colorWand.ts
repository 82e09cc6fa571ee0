/**
 * Replaces the segmentation model if no server is configured. It has no weights: starting at the marked points, it
 * selects neighboring pixels with similar colors. It has the inputs and outputs of the real model: an encoder that
 * reads the picture once, and a decoder that runs for every click.
 */
import { createOnnxGraph, type OnnxGraph } from './onnxGraph.ts';

const SIDE = 1024;
const GRID = 256;
const CELL = SIDE / GRID;
/** Normalization of the real model's input pixels. */
const MEAN = [0.485, 0.456, 0.406];
const DEVIATION = [0.229, 0.224, 0.225];
/** Brightness counts less than tint, because walls and floors are lit unevenly. */
const COLOR_AXES = [0.2, 0.3, 0.1, 0.9, -0.9, 0, 0.6, 0.6, -1.2];
/** Color tolerance of each of the three proposed selections. */
const TOLERANCES = [0.045, 0.08, 0.13];
const QUALITIES = [0.7, 0.8, 0.6];
/** Color difference between neighboring cells at which a selection stops. */
const [EDGE, BOX_EDGE] = [0.11, 0.05];
/** Maximum size of a selection, in cells of the grid. */
const STEPS = 320;
const NEIGHBORS = { kernel_shape: [3, 3], pads: [1, 1, 1, 1] };

const COLORS = { name: 'high_res_feats_0', shape: [1, 3, GRID, GRID] };
const CONTRAST = { name: 'high_res_feats_1', shape: [1, 1, GRID, GRID] };
const EMBEDDING = { name: 'image_embed', shape: [1, 3, 64, 64] };

export function createColorWandEncoder(): Uint8Array {
  const graph = createOnnxGraph('color wand, encoder');
  const { add, constant } = graph;
  const scaled = add('Mul', ['image', constant(DEVIATION, [1, 3, 1, 1])]);
  const pixels = add('Add', [scaled, constant(MEAN, [1, 3, 1, 1])]);
  const cells = add('AveragePool', [pixels], { kernel_shape: [CELL, CELL], strides: [CELL, CELL] });
  const colors = add('Conv', [cells, constant(COLOR_AXES, [3, 3, 1, 1])]);
  const brightest = add('MaxPool', [colors], NEIGHBORS);
  const darkest = add('MaxPool', [add('Neg', [colors])], NEIGHBORS);
  const contrast = add('ReduceMax', [add('Add', [brightest, darkest])], { axes: [1], keepdims: 1 });
  return graph.build({
    inputs: [{ name: 'image', shape: [1, 3, SIDE, SIDE] }],
    outputs: [
      { ...COLORS, from: add('AveragePool', [colors], NEIGHBORS) },
      { ...CONTRAST, from: contrast },
      { ...EMBEDDING, from: add('AveragePool', [cells], { kernel_shape: [4, 4], strides: [4, 4] }) },
    ],
  });
}

export function createColorWandDecoder(): Uint8Array {
  const graph = createOnnxGraph('color wand, decoder');
  const { add, constant } = graph;
  const one = constant([1]);
  const not = (flags: string) => add('Sub', [one, flags]);
  const flagsOf = (condition: string) => add('Cast', [condition], { to: 1 });
  /** True if any marked point matches. The points are the first dimension. */
  const anyPoint = (flags: string) => add('ReduceMax', [flags], { axes: [0], keepdims: 1 });

  const cellsOf = (axis: number) => {
    const values = add('Gather', ['point_coords', constant([axis], [], 'int64')], { axis: 2 });
    const column = add('Reshape', [values, constant([-1, 1, 1, 1], [4], 'int64')]);
    return add('Div', [column, constant([CELL])]);
  };
  const [x, y] = [cellsOf(0), cellsOf(1)];
  const labels = add('Reshape', ['point_labels', constant([-1, 1, 1, 1], [4], 'int64')]);
  const hasLabel = (label: number) => flagsOf(add('Equal', [labels, constant([label])]));
  const [negative, positive, boxStart, boxEnd] = [hasLabel(0), hasLabel(1), hasLabel(2), hasLabel(3)];
  const positions = Array.from({ length: GRID }, (_, index) => index + 0.5);
  const gridX = constant(positions, [1, 1, 1, GRID]);
  const gridY = constant(positions, [1, 1, GRID, 1]);

  // The color of a point is the average of its surroundings.
  const isNear = (grid: string, center: string) =>
    flagsOf(add('Less', [add('Abs', [add('Sub', [grid, center])]), constant([1.6])]));
  const near = add('Mul', [isNear(gridX, x), isNear(gridY, y)]);
  const sum = (values: string) => add('ReduceSum', [values, constant([2, 3], [2], 'int64')], { keepdims: 1 });
  const pointColors = add('Div', [sum(add('Mul', [near, COLORS.name])), add('Max', [sum(near), constant([1])])]);
  const difference = add('Sub', [COLORS.name, pointColors]);
  const distance = add('ReduceL2', [difference], { axes: [1], keepdims: 1 });
  const nearest = (points: string) =>
    add('ReduceMin', [add('Add', [distance, add('Mul', [not(points), constant([9])])])], { axes: [0], keepdims: 1 });
  const positiveDistance = nearest(positive);
  const isWanted = flagsOf(add('Less', [positiveDistance, nearest(negative)]));

  const inBox = (margin: number) => boxOf({ graph, x, y, gridX, gridY, boxStart, boxEnd, margin });
  const box = inBox(0);
  const isSimilar = flagsOf(add('Less', [positiveDistance, constant(TOLERANCES, [1, 3, 1, 1])]));
  const isSmooth = (edge: number) => flagsOf(add('Less', [CONTRAST.name, constant([edge])]));
  const passable = add('Mul', [add('Mul', [isSimilar, isWanted]), add('Mul', [box, isSmooth(EDGE)])]);
  const seeds = anyPoint(add('Mul', [near, positive]));

  // For a box without points: fill the background from the edges of the box. The rest is the object.
  const frame = add('Mul', [inBox(3), not(box)]);
  const background = add('Mul', [inBox(3), isSmooth(BOX_EDGE)]);

  const open = add('Concat', [passable, background], { axis: 1 });
  let grown = add('Concat', [add('Mul', [seeds, isSimilar]), frame], { axis: 1 });
  for (let step = 0; step < STEPS; step += 1) grown = add('Mul', [add('MaxPool', [grown], NEIGHBORS), open]);
  // Add the border cells, which were excluded because of their color differences.
  const closed = add('MaxPool', [grown], NEIGHBORS);
  const pick = (indexes: readonly number[]) =>
    add('Gather', [closed, constant(indexes, [indexes.length], 'int64')], { axis: 1 });
  const byColor = add('Mul', [pick([0, 1, 2]), add('Mul', [isSimilarAround(graph, positiveDistance), isWanted])]);
  const byBox = add('Mul', [box, not(pick([3]))]);
  const hasPoints = anyPoint(positive);
  const selected = add('Add', [add('Mul', [byColor, hasPoints]), add('Mul', [byBox, not(hasPoints)])]);
  const masks = add('Sub', [add('Mul', [selected, constant([16])]), constant([8])]);

  return graph.build({
    inputs: [
      EMBEDDING,
      COLORS,
      CONTRAST,
      { name: 'point_coords', shape: [1, 'points', 2] },
      { name: 'point_labels', shape: [1, 'points'] },
      { name: 'mask_input', shape: [1, 1, GRID, GRID] },
      { name: 'has_mask_input', shape: [1] },
    ],
    outputs: [
      { name: 'masks', shape: [1, 3, GRID, GRID], from: masks },
      { name: 'iou_predictions', shape: [1, 3], from: constant(QUALITIES, [1, 3]) },
    ],
  });
}

function isSimilarAround({ add, constant }: OnnxGraph, distance: string): string {
  const wide = TOLERANCES.map((tolerance) => tolerance * 1.6);
  return add('Cast', [add('Less', [distance, constant(wide, [1, 3, 1, 1])])], { to: 1 });
}

/** Returns 1 for cells in the box, or for all cells if there is no box. */
function boxOf({
  graph: { add, constant },
  margin,
  ...ports
}: {
  graph: OnnxGraph;
  margin: number;
} & Record<'x' | 'y' | 'gridX' | 'gridY' | 'boxStart' | 'boxEnd', string>): string {
  const { x, y, gridX, gridY, boxStart, boxEnd } = ports;
  const space = constant([margin]);
  const isBeyond = (smaller: string, larger: string) => add('Cast', [add('Less', [smaller, larger])], { to: 1 });
  const before = (grid: string, corner: string) => isBeyond(grid, add('Sub', [corner, space]));
  const after = (grid: string, corner: string) => isBeyond(add('Add', [corner, space]), grid);
  const cutAtStart = add('Mul', [add('Max', [before(gridX, x), before(gridY, y)]), boxStart]);
  const cutAtEnd = add('Mul', [add('Max', [after(gridX, x), after(gridY, y)]), boxEnd]);
  const cut = add('ReduceMax', [add('Max', [cutAtStart, cutAtEnd])], { axes: [0], keepdims: 1 });
  return add('Sub', [constant([1]), cut]);
}
