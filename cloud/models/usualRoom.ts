/**
 * Replaces the geometry model if no server is configured. It has no weights and doesn't look at the picture: it always
 * returns the usual room, photographed from the door. It has the inputs and outputs of the real model, so that the
 * program can use both in the same way.
 */
import { createOnnxGraph } from './onnxGraph.ts';

/** In meters from the camera. */
export const USUAL_ROOM = { floor: 1.4, ceiling: 1.1, left: 2, right: 2, back: 4.5 };
/** The focal length, as a share of the longer side. */
const USUAL_FOCAL = 0.75;

export function createUsualRoom(): Uint8Array {
  const graph = createOnnxGraph('usual room');
  const { add, constant } = graph;
  const scalar = (value: number) => constant([value], []);
  const sideOf = (dimension: number) =>
    add('Cast', [add('Gather', [add('Shape', ['image']), constant([dimension], [], 'int64')], { axis: 0 })], { to: 1 });
  const [height, width] = [sideOf(2), sideOf(3)];
  const focal = add('Mul', [add('Max', [width, height]), scalar(USUAL_FOCAL)]);
  /** The direction of each column or row, relative to the middle of the picture. */
  const directions = (side: string, shape: readonly number[]) => {
    const centers = add('Range', [scalar(0.5), add('Add', [side, scalar(0.25)]), scalar(1)]);
    const fromMiddle = add('Sub', [centers, add('Mul', [side, scalar(0.5)])]);
    return add('Reshape', [add('Div', [fromMiddle, focal]), constant(shape, [3], 'int64')]);
  };
  const [u, v] = [directions(width, [1, 1, -1]), directions(height, [1, -1, 1])];
  const { floor, ceiling, left, right, back } = USUAL_ROOM;
  // Along each direction, the nearest surface has the highest inverse depth.
  const surfaces = {
    floor: add('Mul', [v, scalar(1 / floor)]),
    ceiling: add('Mul', [v, scalar(-1 / ceiling)]),
    left: add('Mul', [u, scalar(-1 / left)]),
    right: add('Mul', [u, scalar(1 / right)]),
    back: scalar(1 / back),
  };
  const nearest = add('Max', Object.values(surfaces));
  const isNearest = (surface: keyof typeof surfaces) =>
    add('Cast', [add('Equal', [surfaces[surface], nearest])], { to: 1 });
  const vectors = (x: string, y: string, z: string) =>
    add(
      'Concat',
      [x, y, z].map((axis) => add('Unsqueeze', [axis, constant([3], [1], 'int64')])),
      { axis: 3 },
    );
  const depth = add('Div', [scalar(1), nearest]);
  const points = vectors(add('Mul', [u, depth]), add('Mul', [v, depth]), depth);
  const normal = vectors(
    add('Sub', [isNearest('left'), isNearest('right')]),
    add('Sub', [isNearest('ceiling'), isNearest('floor')]),
    add('Neg', [isNearest('back')]),
  );
  return graph.build({
    inputs: [
      { name: 'image', shape: [1, 3, 'height', 'width'] },
      { name: 'num_tokens', shape: [], type: 'int64' },
    ],
    outputs: [
      { name: 'points', shape: [1, 'height', 'width', 3], from: points },
      { name: 'normal', shape: [1, 'height', 'width', 3], from: normal },
      { name: 'mask', shape: [1, 'height', 'width'], from: add('Div', [nearest, nearest]) },
      { name: 'metric_scale', shape: [1], from: constant([1]) },
    ],
  });
}
