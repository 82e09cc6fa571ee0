/** Draws pieces of furniture from the front. Each stands on the given point; `u` is the length of half a meter. */
import { darker, lighter, mix } from './colors.ts';
import { box, line, oval, path, type Shades, shadow } from './svg.ts';

/**
 * SVG coordinates grow downward, so the pieces subtract from `y` to go up and add to it to come
 * closer to the viewer. With `u` at 40, a height of 1.5 * u is 60 units, or 75 centimeters.
 */
export interface Place {
  /**
   * Horizontal middle of the piece, from which its parts are laid out to both sides.
   */
  x: number;
  /** Height of the floor below the piece. */
  y: number;
  /**
   * The sizes of a piece are multiples of this, so a smaller value shrinks the whole piece, as the
   * calls of `vase` do.
   */
  u: number;
}

/**
 * Base colors only: the pieces derive seams, edges and cushions from them with `darker`, `lighter`
 * and `mix`, so one change carries through the whole piece.
 */
export interface FurnitureColors {
  main: string;
  wood: string;
  metal: string;
  shades: Shades;
}

/**
 * A piece returns a fragment of SVG, not a whole document. Later elements cover earlier ones, so
 * the order in each list is the order of depth, from back to front. The document around it must
 * define `glow` and `shade`, which some pieces use as fills.
 */
type Piece = (place: Place, paints: FurnitureColors) => string;

export const sofa: Piece = ({ x, y, u }, { main, wood, shades: { lit } }) => {
  // `half` is half the width and `back` is the top edge of the backrest.
  const [half, back] = [2.35 * u, y - 1.62 * u];
  // Three equal columns, 1.24 u apart and 1.22 u wide, which leaves a seam of 0.02 u. In each
  // column the seat cushion comes after the back cushion, because it starts at 0.8 u and hides the
  // back cushion's lower end at 0.64 u.
  const cushions = [-1, 0, 1].map((side) => {
    const left = x + side * 1.24 * u - 0.61 * u;
    return (
      box(left, back + 0.12 * u, 1.22 * u, 0.86 * u, lit(lighter(main, 0.07), 0.2), 0.2 * u) +
      box(left, y - 0.8 * u, 1.22 * u, 0.38 * u, lit(lighter(main, 0.13), 0.26), 0.13 * u)
    );
  });
  // Here `at` is a finished distance, already multiplied by `u`, unlike the bare factors used for
  // the legs and arms. The pillow turns around a point near its own middle, so a new angle hardly
  // moves it.
  const pillow = (at: number, color: string, turn: number) =>
    `<g transform="rotate(${turn} ${x + at} ${y - u})">${box(x + at - 0.34 * u, y - 1.36 * u, 0.68 * u, 0.62 * u, lit(color, 0.24), 0.14 * u)}</g>`;
  // The arms must follow the backrest and the front panel, whose ends they hide: the backrest ends
  // 2.2 u from the middle, and an arm spans 1.9 u to 2.4 u. The pillows come last because they lie
  // in front of everything.
  return [
    shadow(x, y + 0.03 * u, 2.7 * u, 0.24 * u, 0.42),
    ...[-2.1, 2.1].map((leg) =>
      box(x + leg * u - 0.05 * u, y - 0.22 * u, 0.1 * u, 0.22 * u, darker(wood, 0.3), 0.03 * u),
    ),
    box(x - half + 0.15 * u, back, 2 * half - 0.3 * u, 1.45 * u, lit(darker(main, 0.12)), 0.26 * u),
    ...cushions,
    box(x - half + 0.1 * u, y - 0.46 * u, 2 * half - 0.2 * u, 0.29 * u, lit(darker(main, 0.06), 0.3), 0.09 * u),
    ...[-1, 1].map((side) =>
      box(x + side * (half - 0.2 * u) - 0.25 * u, y - 1.08 * u, 0.5 * u, 0.92 * u, lit(main, 0.28), 0.2 * u),
    ),
    pillow(-1.5 * u, lighter(mix(main, wood, 0.75), 0.2), -9),
    pillow(1.52 * u, lighter(main, 0.62), 8),
  ].join('');
};

/**
 * The legs spread from 0.52 u at the top to 0.66 u at the floor. Their upper ends, at 0.5 u, lie
 * behind the seat cushion, which reaches down to 0.46 u, so the legs have to be drawn before it.
 */
export const armchair: Piece = ({ x, y, u }, { main, wood, shades: { lit } }) =>
  [
    shadow(x, y, 0.95 * u, 0.16 * u, 0.4),
    line([x - 0.52 * u, y - 0.5 * u], [x - 0.66 * u, y], darker(wood, 0.2), 0.08 * u, 'stroke-linecap="round"'),
    line([x + 0.52 * u, y - 0.5 * u], [x + 0.66 * u, y], darker(wood, 0.2), 0.08 * u, 'stroke-linecap="round"'),
    box(x - 0.68 * u, y - 1.65 * u, 1.36 * u, 1.2 * u, lit(darker(main, 0.08)), 0.42 * u),
    box(x - 0.62 * u, y - 0.82 * u, 1.24 * u, 0.36 * u, lit(lighter(main, 0.12), 0.26), 0.15 * u),
    ...[-1, 1].map((side) =>
      box(x + side * 0.7 * u - 0.13 * u, y - 1.1 * u, 0.26 * u, 0.72 * u, lit(main, 0.3), 0.13 * u),
    ),
  ].join('');

/**
 * Two ovals of the same size, 0.06 u apart, make the table top: the darker lower one shows only as
 * the front edge. The three legs are drawn first so that their upper ends vanish under it. The
 * vase gets half the unit and its own floor point on the table top.
 */
export const coffeeTable: Piece = ({ x, y, u }, { wood, main, shades: { lit } }) =>
  [
    shadow(x, y, 1.35 * u, 0.22 * u, 0.36),
    ...[-0.72, 0, 0.72].map((leg) =>
      box(x + leg * u - 0.045 * u, y - 0.5 * u, 0.09 * u, 0.5 * u, darker(wood, 0.34), 0.04 * u),
    ),
    oval(x, y - 0.52 * u, 1.18 * u, 0.24 * u, darker(wood, 0.28)),
    oval(x, y - 0.58 * u, 1.18 * u, 0.24 * u, lit(lighter(wood, 0.1), 0.14)),
    box(x - 0.66 * u, y - 0.69 * u, 0.56 * u, 0.07 * u, darker(main, 0.2), 0.01 * u),
    box(x - 0.62 * u, y - 0.75 * u, 0.48 * u, 0.06 * u, '#efe9de', 0.01 * u),
    vase({ x: x + 0.38 * u, y: y - 0.56 * u, u: u * 0.5 }, '#e9e2d6', lit),
  ].join('');

/**
 * Not a piece of its own: it takes one color instead of the full set and draws no shadow, since it
 * stands on other furniture. Its `y` is the surface below it.
 */
function vase({ x, y, u }: Place, color: string, lit: Shades['lit']): string {
  // `bend` and `height` place the tip of the twig relative to its start, in units of `u`. Leaves
  // follow the curve roughly: their height grows evenly with `at`, but the sideways shift grows
  // with its square. With a bend of 0.5, the leaf at 0.7 sits 0.245 u to the side, and the one at
  // 1 sits on the tip.
  const twig = (bend: number, height: number) =>
    `<path d="M${x} ${y - 0.8 * u} q${bend * 0.3 * u} ${-height * 0.5 * u} ${bend * u} ${-height * u}" fill="none" stroke="#6d6b4c" stroke-width="${0.04 * u}"/>` +
    [0.45, 0.7, 1]
      .map((at) => oval(x + bend * u * at * at, y - 0.8 * u - height * u * at, 0.1 * u, 0.17 * u, '#7f8b62'))
      .join('');
  // The neck is 0.24 u wide and the foot 0.4 u; the control points at 0.42 u swell the sides in
  // between.
  const body = `M${x - 0.12 * u} ${y - 0.85 * u} C${x - 0.2 * u} ${y - 0.6 * u} ${x - 0.42 * u} ${y - 0.5 * u} ${x - 0.2 * u} ${y} L${x + 0.2 * u} ${y} C${x + 0.42 * u} ${y - 0.5 * u} ${x + 0.2 * u} ${y - 0.6 * u} ${x + 0.12 * u} ${y - 0.85 * u} Z`;
  // The body comes last because the twigs begin at 0.8 u, just below its rim at 0.85 u, and their
  // ends must disappear in it.
  return twig(-0.5, 1.1) + twig(0.35, 1.35) + twig(0.75, 0.8) + path(body, lit(color, 0.3));
}

export const plant: Piece = ({ x, y, u }, { wood, shades: { lit } }) => {
  // Each leaf is drawn upright from the origin, then turned, then moved to the pot. The transform
  // list applies from right to left, so swapping the two would swing the leaf around the corner of
  // the picture. Positive angles lean to the right.
  const leaf = (turn: number, length: number, color: string) =>
    `<g transform="translate(${x} ${y - 0.75 * u}) rotate(${turn})"><path d="M0 0 C${-0.06 * u} ${-0.4 * length * u} ${-0.34 * u} ${-0.62 * length * u} 0 ${-length * u} C${0.34 * u} ${-0.62 * length * u} ${0.06 * u} ${-0.4 * length * u} 0 0 Z" fill="${lit(color, 0.3)}"/><path d="M0 0 L0 ${-0.94 * length * u}" stroke="${lighter(color, 0.22)}" stroke-width="${0.018 * u}"/></g>`;
  // Angle in degrees, length in units of `u`, and color. The order matters: the two short, almost
  // flat leaves at the end lie in front of the tall ones.
  const leaves: readonly (readonly [number, number, string])[] = [
    [-62, 1.35, '#3c5a3b'],
    [58, 1.45, '#3f5e3d'],
    [-36, 1.95, '#4b6f47'],
    [33, 2.05, '#456843'],
    [-14, 2.4, '#5a8054'],
    [12, 2.3, '#527a4e'],
    [-78, 0.95, '#587d4f'],
    [76, 1.0, '#5f8456'],
  ];
  // The rim is 0.82 u above the floor, while the leaves start at 0.75 u. The pot is therefore
  // drawn after them, to cover the point where they meet.
  const pot = `M${x - 0.42 * u} ${y - 0.82 * u} L${x + 0.42 * u} ${y - 0.82 * u} L${x + 0.31 * u} ${y} L${x - 0.31 * u} ${y} Z`;
  return [
    shadow(x, y, 0.62 * u, 0.13 * u, 0.42),
    ...leaves.map((one) => leaf(...one)),
    path(pot, lit(lighter(wood, 0.45), 0.34)),
  ].join('');
};

/**
 * The pole ends at 3.1 u, between the lower edge of the shade at 2.95 u and its top at 3.62 u. The
 * glow is centered on that end and goes before the shade, so that it spreads behind it.
 */
export const floorLamp: Piece = ({ x, y, u }, { metal }) =>
  [
    shadow(x, y, 0.42 * u, 0.09 * u),
    oval(x, y - 0.02 * u, 0.34 * u, 0.07 * u, metal),
    line([x, y], [x, y - 3.1 * u], metal, 0.06 * u),
    oval(x, y - 3.1 * u, 1.9 * u, 1.9 * u, 'url(#glow)'),
    path(
      `M${x - 0.34 * u} ${y - 3.62 * u} L${x + 0.34 * u} ${y - 3.62 * u} L${x + 0.56 * u} ${y - 2.95 * u} L${x - 0.56 * u} ${y - 2.95 * u} Z`,
      'url(#shade)',
    ),
  ].join('');

/** Hangs from the ceiling: `y` is the lower edge of the shade. */
export const pendant: Piece = ({ x, y, u }, { metal, shades: { lit } }) =>
  [
    line([x, 0], [x, y - 0.55 * u], darker(metal, 0.3), 0.025 * u),
    oval(x, y + 0.1 * u, 1.25 * u, 1.1 * u, 'url(#glow)'),
    path(
      `M${x - 0.5 * u} ${y} C${x - 0.5 * u} ${y - 0.44 * u} ${x - 0.2 * u} ${y - 0.58 * u} ${x} ${y - 0.6 * u} C${x + 0.2 * u} ${y - 0.58 * u} ${x + 0.5 * u} ${y - 0.44 * u} ${x + 0.5 * u} ${y} Z`,
      lit(metal, 0.3),
    ),
    oval(x, y, 0.5 * u, 0.07 * u, '#fff0cf'),
  ].join('');

/**
 * The bed is seen from its foot end: the covers widen toward the viewer and reach about half a
 * unit below `y`, while the headboard ends above it.
 */
export const bed: Piece = ({ x, y, u }, { main, wood, shades: { lit } }) => {
  const linen = '#f1ece3';
  // `side` is -1 or 1. The cabinet ends 0.25 u above `y`, which makes it look farther away than
  // the foot of the bed. Its inner edge is 2.57 u from the middle, so it stays clear of the
  // headboard, which ends at 2.4 u.
  const nightstand = (side: number) => {
    const at = x + side * 3.05 * u;
    return [
      shadow(at, y - 0.25 * u, 0.6 * u, 0.1 * u),
      box(at - 0.48 * u, y - 1.15 * u, 0.96 * u, 0.9 * u, lit(wood, 0.26), 0.05 * u),
      line([at - 0.42 * u, y - 0.72 * u], [at + 0.42 * u, y - 0.72 * u], darker(wood, 0.35), 0.02 * u),
      oval(at, y - 1.75 * u, 1.15 * u, 1.1 * u, 'url(#glow)'),
      box(at - 0.04 * u, y - 1.5 * u, 0.08 * u, 0.35 * u, darker(wood, 0.4)),
      path(`M${at - 0.2 * u} ${y - 1.98 * u} h${0.4 * u} l${0.12 * u} ${0.5 * u} h${-0.64 * u} Z`, 'url(#shade)'),
    ].join('');
  };
  // From back to front: nightstands, headboard with its seams, large pillows, small pillows, then
  // the covers. The shadow waits until just before the covers, so that they hide its upper part.
  // The colored blanket begins 0.63 u lower than the linen, which leaves a strip of linen visible
  // below the pillows.
  return [
    nightstand(-1),
    nightstand(1),
    box(x - 2.4 * u, y - 2.35 * u, 4.8 * u, 2.1 * u, lit(main, 0.24), 0.16 * u),
    ...[-1.2, 0, 1.2].map((at) =>
      line([x + at * u, y - 2.28 * u], [x + at * u, y - 1.2 * u], darker(main, 0.25), 0.02 * u),
    ),
    ...[-1.1, 1.1].map((at) => box(x + at * u - 0.92 * u, y - 1.78 * u, 1.84 * u, 0.82 * u, lit(linen, 0.16), 0.3 * u)),
    ...[-0.72, 0.72].map((at) =>
      box(x + at * u - 0.62 * u, y - 1.55 * u, 1.24 * u, 0.66 * u, lit(lighter(main, 0.3), 0.2), 0.24 * u),
    ),
    shadow(x, y + 0.42 * u, 2.9 * u, 0.22 * u, 0.45),
    path(
      `M${x - 2.3 * u} ${y - 1.05 * u} C${x - u} ${y - 1.22 * u} ${x + u} ${y - 1.22 * u} ${x + 2.3 * u} ${y - 1.05 * u} L${x + 2.62 * u} ${y + 0.38 * u} C${x + u} ${y + 0.52 * u} ${x - u} ${y + 0.52 * u} ${x - 2.62 * u} ${y + 0.38 * u} Z`,
      lit(linen, 0.2),
    ),
    path(
      `M${x - 2.45 * u} ${y - 0.42 * u} C${x - u} ${y - 0.58 * u} ${x + u} ${y - 0.58 * u} ${x + 2.45 * u} ${y - 0.42 * u} L${x + 2.62 * u} ${y + 0.36 * u} C${x + u} ${y + 0.5 * u} ${x - u} ${y + 0.5 * u} ${x - 2.62 * u} ${y + 0.36 * u} Z`,
      lit(lighter(main, 0.08), 0.3),
    ),
  ].join('');
};

export const diningSet: Piece = ({ x, y, u }, paints) => {
  const { main, wood } = paints;
  const { lit } = paints.shades;
  // `at` and `size` are factors, but `floor` is a finished coordinate, because the chairs stand at
  // different depths. `size` enlarges near chairs and shrinks far ones; the thickness of the legs
  // stays the same.
  const chair = (at: number, floor: number, size: number) =>
    [
      shadow(x + at * u, floor, 0.5 * u * size, 0.08 * u),
      ...[-0.34, 0.34].map((leg) =>
        box(
          x + at * u + leg * u * size - 0.035 * u,
          floor - 0.75 * u * size,
          0.07 * u,
          0.75 * u * size,
          darker(wood, 0.25),
        ),
      ),
      box(
        x + at * u - 0.42 * u * size,
        floor - 1.75 * u * size,
        0.84 * u * size,
        0.72 * u * size,
        lit(main, 0.26),
        0.2 * u,
      ),
      box(
        x + at * u - 0.45 * u * size,
        floor - 0.92 * u * size,
        0.9 * u * size,
        0.2 * u * size,
        lit(lighter(main, 0.1), 0.3),
        0.08 * u,
      ),
    ].join('');
  // The table is drawn between two rows of chairs. The three behind it stand 0.3 u higher at 0.94
  // of the size, and the two before it stand 0.55 u lower at 1.08. The backs of the front chairs
  // rise to about 1.34 u above `y`, so they cover the front edge of the table and must come after
  // it.
  return [
    ...[-1.5, 0, 1.5].map((at) => chair(at, y - 0.3 * u, 0.94)),
    shadow(x, y + 0.16 * u, 2.7 * u, 0.24 * u, 0.38),
    ...[-1.9, 1.9].map((leg) =>
      box(x + leg * u - 0.07 * u, y - 1.25 * u, 0.14 * u, 1.42 * u, darker(wood, 0.26), 0.03 * u),
    ),
    path(
      `M${x - 2.25 * u} ${y - 1.55 * u} L${x + 2.25 * u} ${y - 1.55 * u} L${x + 2.6 * u} ${y - 1.16 * u} L${x - 2.6 * u} ${y - 1.16 * u} Z`,
      lit(lighter(wood, 0.1), 0.12),
    ),
    box(x - 2.6 * u, y - 1.16 * u, 5.2 * u, 0.12 * u, darker(wood, 0.24)),
    vase({ x, y: y - 1.36 * u, u: u * 0.62 }, '#ddd3c3', lit),
    ...[-1.35, 1.35].map((at) => oval(x + at * u, y - 1.36 * u, 0.34 * u, 0.07 * u, '#f4f0e8')),
    ...[-1.75, 1.75].map((at) => chair(at, y + 0.55 * u, 1.08)),
  ].join('');
};

/** Wide kitchens also get tall cabinets at the side. */
export const kitchen: Piece = ({ x, y, u }, paints) => {
  const { main, wood, metal } = paints;
  const { lit } = paints.shades;
  const stone = '#efebe4';
  // Each door takes a step of 1.4 u but is only 1.36 u wide, which leaves a gap of 0.04 u. The
  // handle starts 0.5 u into the step and is 0.4 u long, so its middle at 0.7 u is also the middle
  // of the door.
  const doors = [-2.8, -1.4, 0, 1.4].map((at) =>
    [
      box(x + at * u + 0.02 * u, y - 1.78 * u, 1.36 * u, 1.66 * u, lit(main, 0.2), 0.03 * u),
      box(x + at * u + 0.5 * u, y - 1.7 * u, 0.4 * u, 0.05 * u, metal, 0.02 * u),
    ].join(''),
  );
  // The stools stand in front of the island, with their floor 1.5 u below `y`. The legs spread
  // downward from 0.14 u to 0.2 u off the middle, and the seat comes last to hide their upper
  // ends.
  const stool = (at: number) =>
    [
      shadow(x + at * u, y + 1.5 * u, 0.36 * u, 0.07 * u),
      ...[-0.2, 0.2].map((leg) =>
        line(
          [x + (at + leg * 0.7) * u, y + 0.5 * u],
          [x + (at + leg) * u, y + 1.48 * u],
          darker(metal, 0.15),
          0.05 * u,
        ),
      ),
      box(x + at * u - 0.32 * u, y + 0.36 * u, 0.64 * u, 0.17 * u, lit(wood, 0.25), 0.08 * u),
    ].join('');
  // The back wall comes first: splashback, wall cabinets, light strip, doors, worktop and tap. The
  // island then covers most of the doors, since its top begins 0.86 u above `y` and its front
  // reaches 1.4 u below. Its own shadow has to come between the two groups, and the stools go
  // last.
  return [
    box(x - 2.85 * u, y - 3.05 * u, 5.7 * u, 1.2 * u, lit(stone, 0.1)),
    ...[-2.8, -1.4, 0, 1.4].map((at) =>
      box(x + at * u + 0.02 * u, y - 4.35 * u, 1.36 * u, 1.3 * u, lit(lighter(main, 0.05), 0.16), 0.03 * u),
    ),
    box(x - 2.85 * u, y - 3.07 * u, 5.7 * u, 0.05 * u, '#fff1d2', 0, 'opacity="0.9"'),
    shadow(x, y, 3 * u, 0.14 * u),
    box(x - 2.85 * u, y - 0.14 * u, 5.7 * u, 0.14 * u, darker(main, 0.5)),
    ...doors,
    box(x - 2.95 * u, y - 1.9 * u, 5.9 * u, 0.13 * u, lit(stone, 0.18)),
    path(
      `M${x + 1.0 * u} ${y - 1.9 * u} v${-0.62 * u} q0 ${-0.2 * u} ${0.2 * u} ${-0.2 * u} h${0.16 * u} v${0.12 * u}`,
      'none',
      `stroke="${metal}" stroke-width="${0.07 * u}"`,
    ),
    vase({ x: x - 2.1 * u, y: y - 1.88 * u, u: u * 0.5 }, '#d8cbb8', lit),
    shadow(x, y + 1.42 * u, 2.9 * u, 0.2 * u, 0.42),
    box(x - 2.5 * u, y - 0.42 * u, 5 * u, 1.82 * u, lit(wood, 0.26), 0.03 * u),
    ...[-1.5, -0.5, 0.5, 1.5].map((at) =>
      line([x + at * u, y - 0.4 * u], [x + at * u, y + 1.4 * u], darker(wood, 0.22), 0.02 * u),
    ),
    path(
      `M${x - 2.5 * u} ${y - 0.86 * u} L${x + 2.5 * u} ${y - 0.86 * u} L${x + 2.7 * u} ${y - 0.5 * u} L${x - 2.7 * u} ${y - 0.5 * u} Z`,
      lit(stone, 0.1),
    ),
    box(x - 2.7 * u, y - 0.5 * u, 5.4 * u, 0.13 * u, darker(stone, 0.14)),
    oval(x + 0.9 * u, y - 0.68 * u, 0.5 * u, 0.1 * u, lit(metal, 0.2)),
    stool(-1.3),
    stool(0),
    stool(1.3),
  ].join('');
};

/**
 * The rim and the water are two ovals over the open top of the body; the water is 0.18 u narrower
 * on each side, and the difference shows as the rim. The tap stands beside the tub at 2.55 u and
 * bends back to 1.85 u, which puts its mouth above the water. The towel is last because it hangs
 * over the rim.
 */
export const bathtub: Piece = ({ x, y, u }, { main, metal, shades: { lit } }) =>
  [
    shadow(x, y, 2.2 * u, 0.22 * u, 0.42),
    path(
      `M${x - 2.2 * u} ${y - 1.32 * u} C${x - 2.1 * u} ${y - 0.3 * u} ${x - 1.7 * u} ${y} ${x - 1.2 * u} ${y} L${x + 1.2 * u} ${y} C${x + 1.7 * u} ${y} ${x + 2.1 * u} ${y - 0.3 * u} ${x + 2.2 * u} ${y - 1.32 * u} Z`,
      lit(main, 0.26),
    ),
    oval(x, y - 1.32 * u, 2.22 * u, 0.24 * u, lighter(main, 0.5)),
    oval(x, y - 1.3 * u, 2.04 * u, 0.17 * u, '#bcd0d2'),
    path(
      `M${x + 2.55 * u} ${y} v${-2.1 * u} q0 ${-0.3 * u} ${-0.3 * u} ${-0.3 * u} h${-0.4 * u} v${0.22 * u}`,
      'none',
      `stroke="${metal}" stroke-width="${0.09 * u}"`,
    ),
    path(`M${x - 1.6 * u} ${y - 1.42 * u} h${0.9 * u} l${0.05 * u} ${0.86 * u} h${-u} Z`, lit('#f5f1ea', 0.18)),
  ].join('');

/**
 * The books alternate between heights of 0.68 u and 0.82 u, and their tops shift by the same 0.14
 * u, so they all end at 1.52 u, the upper edge of the desk. Change both numbers together, or some
 * books will float. The chair has its floor 0.55 u below `y` and comes last, in front of the desk
 * and the screen.
 */
export const desk: Piece = ({ x, y, u }, { main, wood, metal, shades: { lit } }) =>
  [
    shadow(x, y, 2.5 * u, 0.18 * u, 0.36),
    ...[-2, 2].map((leg) => box(x + leg * u - 0.05 * u, y - 1.4 * u, 0.1 * u, 1.4 * u, darker(metal, 0.2))),
    box(x + 0.9 * u, y - 1.36 * u, 1 * u, 0.6 * u, lit(wood, 0.24), 0.03 * u),
    box(x - 2.3 * u, y - 1.52 * u, 4.6 * u, 0.16 * u, lit(lighter(wood, 0.06), 0.24), 0.03 * u),
    box(x - 0.08 * u, y - 1.85 * u, 0.16 * u, 0.34 * u, '#77787a'),
    box(x - 0.95 * u, y - 3.0 * u, 1.9 * u, 1.16 * u, '#2b2d30', 0.06 * u),
    box(x - 0.89 * u, y - 2.94 * u, 1.78 * u, 1.04 * u, lit(mix(main, '#9fb3bd', 0.55), 0.3), 0.03 * u),
    ...[0, 1, 2, 3].map((book) =>
      box(
        x - (2.05 - book * 0.17) * u,
        y - (2.2 + (book % 2) * 0.14) * u,
        0.15 * u,
        (0.68 + (book % 2) * 0.14) * u,
        [main, '#e8dfd0', darker(main, 0.3), '#b98b5e'][book] ?? main,
      ),
    ),
    vase({ x: x + 1.7 * u, y: y - 1.5 * u, u: u * 0.55 }, '#ddd3c3', lit),
    shadow(x - 0.2 * u, y + 0.55 * u, 0.8 * u, 0.13 * u, 0.4),
    box(x - 0.24 * u, y - 0.5 * u, 0.08 * u, 0.95 * u, metal),
    path(
      `M${x - 0.9 * u} ${y + 0.52 * u} L${x - 0.2 * u} ${y + 0.3 * u} L${x + 0.5 * u} ${y + 0.52 * u}`,
      'none',
      `stroke="${metal}" stroke-width="${0.08 * u}" stroke-linecap="round"`,
    ),
    box(x - 0.85 * u, y - 1.62 * u, 1.3 * u, 1.05 * u, lit(main, 0.26), 0.3 * u),
    box(x - 0.9 * u, y - 0.68 * u, 1.4 * u, 0.28 * u, lit(lighter(main, 0.08), 0.3), 0.12 * u),
  ].join('');
