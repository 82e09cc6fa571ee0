/** Draws floors and walls of the chosen material in perspective. */
import { darker, lighter } from './colors.ts';
import { box, line, type Point, path, polygon } from './svg.ts';
import type { Look } from './words.ts';

/**
 * All positions are in picture units. Sizes of materials are multiples of `unit`, so they keep
 * their proportions in any picture size.
 */
export interface RoomShape {
  width: number;
  height: number;
  /** The vanishing point. */
  eye: Point;
  /** The edge between the side wall and the back wall. */
  corner: { x: number; top: number; bottom: number };
  /** Length of half a meter at the back wall. */
  unit: number;
}

/** Returns the y position of a line on the floor. `nearness` is 1 at the back wall and grows towards the viewer. */
function floorLine(shape: RoomShape, nearness: number): number {
  // With the eye at 400 and the wall's lower edge at 600, nearness 1 gives 600 and nearness 2
  // gives 800.
  return shape.eye[1] + (shape.corner.bottom - shape.eye[1]) * nearness;
}

/**
 * `x` is the position at the back wall. Points move away from the eye as they come nearer: with
 * the eye at 500, an `x` of 600 becomes 700 at nearness 2.
 */
function floorPoint(shape: RoomShape, x: number, nearness: number): Point {
  return [shape.eye[0] + (x - shape.eye[0]) * nearness, floorLine(shape, nearness)];
}

export function floor(shape: RoomShape, { color, finish }: Look, random: () => number): string {
  const { width, height, unit, corner } = shape;
  const ground = polygon(
    [
      floorPoint(shape, corner.x, 1),
      floorPoint(shape, width + 3 * unit, 1),
      floorPoint(shape, width + 3 * unit, 4),
      floorPoint(shape, corner.x, 4),
    ],
    color,
  );
  // The box also colors the floor to the left of the corner, which the ground polygon may leave
  // open. Later parts are painted over earlier ones, so this base comes first.
  const parts = [box(0, corner.bottom, width, height - corner.bottom, color), ground];
  const [from, to] = [corner.x, width + 3 * unit];
  if (finish === 'wood') {
    const plank = 0.62 * unit;
    for (let x = from; x < to; x += plank) {
      let near = 1;
      while (near < 3.4) {
        // A board is at least 0.25 long, which ensures that the loop ends. The random part grows
        // with nearness. Each board takes two random numbers, one for its length and one for its
        // tint, so changing the number of calls changes all later boards.
        const next = near + 0.25 + random() * 0.6 * near;
        const tint = random();
        // Half of the range darkens by up to 0.12, the other half lightens by up to 0.13. A tint
        // of 0.25 darkens by 0.06.
        const fill = tint < 0.5 ? darker(color, tint * 0.24) : lighter(color, (tint - 0.5) * 0.26);
        const board = [
          floorPoint(shape, x, near),
          floorPoint(shape, x + plank, near),
          floorPoint(shape, x + plank, next),
          floorPoint(shape, x, next),
        ];
        parts.push(
          polygon(board, fill, `stroke="${darker(color, 0.3)}" stroke-width="${unit * 0.012}" stroke-opacity="0.6"`),
        );
        near = next;
      }
    }
    parts.push(grain(polygonPath(shape), 'wood-grain', 0.2));
  } else if (finish === 'tile' || finish === 'marble' || finish === 'stone' || finish === 'brick') {
    // Tiles are half a meter wide, the other slabs 90 centimeters.
    const side = (finish === 'tile' ? 1 : 1.8) * unit;
    const seam = finish === 'tile' ? darker(color, 0.22) : darker(color, 0.14);
    if (finish !== 'tile')
      parts.push(
        grain(polygonPath(shape), finish === 'marble' ? 'veins' : 'plaster', finish === 'marble' ? 0.5 : 0.16),
      );
    for (let x = from; x < to; x += side)
      parts.push(line(floorPoint(shape, x, 1), floorPoint(shape, x, 4), seam, unit * 0.03));
    // Nine lines are the limit for large slabs: the divisor is still 0.08 at depth 8, but would be
    // negative at depth 9 and put the line above the vanishing point.
    for (let depth = 0; depth < 9; depth += 1) {
      // Perspective: equal distances on the floor get shorter towards the back.
      const y = floorLine(shape, 1 / (1 - depth * (finish === 'tile' ? 0.07 : 0.115)));
      // Depth 0 falls on the edge of the back wall and is skipped, as are lines below the picture.
      if (y > corner.bottom && y < height) parts.push(line([0, y], [width, y], seam, unit * 0.03));
    }
  } else {
    parts.push(grain(polygonPath(shape), 'plaster', 0.25));
  }
  return parts.join('');
}

function polygonPath({ width, height, corner }: RoomShape): string {
  return `M0 ${corner.bottom} H${width} V${height} H0 Z`;
}

export function backWall(shape: RoomShape, { color, finish }: Look): string {
  const { width, corner, unit } = shape;
  const { x, top, bottom } = corner;
  const area = `M${x} ${top} H${width} V${bottom} H${x} Z`;
  const seam = finish === 'brick' ? lighter(color, 0.45) : darker(color, 0.2);
  const isLaid = finish === 'brick' || finish === 'tile';
  // For brick and tile the background has the color of the joints, which stay visible in the gaps
  // between the pieces.
  const parts = [box(x, top, width - x, bottom - top, isLaid ? seam : color)];
  if (finish === 'wood') {
    // Repeats every 12 centimeters: a light slat and a narrower dark strip that looks like the gap
    // beside it.
    for (let at = x; at < width; at += 0.24 * unit) {
      parts.push(
        box(at, top, 0.15 * unit, bottom - top, lighter(color, 0.08)),
        box(at + 0.15 * unit, top, 0.09 * unit, bottom - top, darker(color, 0.34)),
      );
    }
    parts.push(grain(area, 'wood-grain-upright', 0.22));
  } else if (isLaid) {
    const [long, high] = finish === 'brick' ? [0.5 * unit, 0.17 * unit] : [0.62 * unit, 0.62 * unit];
    const play = finish === 'brick' ? 0.1 : 0.03;
    const tints = [color, lighter(color, play), darker(color, play), lighter(color, play / 2), darker(color, play / 2)];
    let row = 0;
    for (let y = top; y < bottom; y += high, row += 1) {
      // Every second row of bricks starts half a brick further left. `left` below cuts that first
      // brick at the corner.
      const shift = finish === 'brick' && row % 2 ? -long / 2 : 0;
      let column = 0;
      for (let at = x + shift; at < width; at += long, column += 1) {
        const left = Math.max(at, x);
        // Mixes the tints without random numbers, so a wall looks the same each time. Row 1,
        // column 2 gives 3 + 14 + 2 = 19, which selects tint 4.
        const brick = tints[(row * 3 + column * 7 + ((row * column) % 3)) % tints.length] ?? color;
        parts.push(
          box(
            left,
            y,
            Math.min(at + long, width) - left - 0.025 * unit,
            Math.min(high, bottom - y) - 0.025 * unit,
            brick,
            0.01 * unit,
          ),
        );
      }
    }
  } else if (finish === 'marble') {
    parts.push(grain(area, 'veins', 0.6));
    // Starts one slab away from the corner, so no seam is drawn on the corner itself. Slabs are
    // 1.5 meters wide.
    for (let at = x + 3 * unit; at < width; at += 3 * unit)
      parts.push(line([at, top], [at, bottom], seam, 0.015 * unit));
  } else if (finish === 'concrete' || finish === 'stone') {
    parts.push(grain(area, 'plaster', 0.34));
    for (let at = x + 3 * unit; at < width; at += 3 * unit)
      parts.push(line([at, top], [at, bottom], seam, 0.02 * unit));
  } else {
    parts.push(grain(area, 'plaster', 0.04));
  }
  return parts.join('');
}

function grain(area: string, filter: string, strength: number): string {
  // The gray never shows, because the filter replaces it with noise and keeps only the shape. The
  // SVG must contain the filters from `structures`, whose ids are used here.
  return path(area, '#808080', `filter="url(#${filter})" opacity="${strength}"`);
}

/** Returns SVG filters that give surfaces their texture. */
export function structures(seed: number, unit: number): string {
  const noise = (id: string, frequency: string, octaves: number, colors: string, more = '') =>
    `<filter id="${id}" x="0" y="0" width="1" height="1"><feTurbulence type="fractalNoise" baseFrequency="${frequency}" numOctaves="${octaves}" seed="${seed % 97}"/><feColorMatrix values="${colors}"/>${more}<feComposite in2="SourceAlpha" operator="in"/></filter>`;
  // Draws thin lines where the noise crosses certain values.
  const crossings =
    '<feComponentTransfer><feFuncA type="table" tableValues="0 0 0 0 0 0 0 0.12 0.9 0.12 0 0 0.25 0 0 0 0 0 0"/></feComponentTransfer>';
  // The first three rows of the color matrix, which set a fixed dark brown. Each filter adds a
  // fourth row that turns noise into opacity: with 2.4 and -0.9, a noise value of 0.5 gives 0.3,
  // and values below 0.375 are transparent.
  const dark = '0 0 0 0 0.12  0 0 0 0 0.08  0 0 0 0 0.06';
  // Dividing by the unit ties the texture to the size of the room. A lower frequency stretches the
  // noise in that direction, which is why the two wood filters have their low value on different
  // axes.
  const scale = (value: number) => (value / unit).toFixed(5);
  return [
    noise('wood-grain', `${scale(0.25)} ${scale(2.2)}`, 3, `${dark}  0 2.4 0 0 -0.9`),
    noise('wood-grain-upright', `${scale(4)} ${scale(0.2)}`, 3, `${dark}  0 2.4 0 0 -0.9`),
    noise('plaster', `${scale(1.1)}`, 5, `${dark}  0 1.8 0 0 -0.72`),
    noise('veins', `${scale(0.3)} ${scale(0.42)}`, 5, '0 0 0 0 0.45  0 0 0 0 0.42  0 0 0 0 0.4  0 1 0 0 0', crossings),
  ].join('');
}

/** Draws only the material, seen from the front. */
export function materialSwatch(look: Look, width: number, height: number): string {
  // The longer side shows twelve units, or six meters of wall. The corner at 0 lets the wall fill
  // the whole picture, and the fixed seed keeps the texture the same for each swatch.
  const unit = Math.max(width, height) / 12;
  const shape: RoomShape = { width, height, unit, eye: [0, 0], corner: { x: 0, top: 0, bottom: height } };
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><defs>${structures(7, unit)}</defs>${backWall(shape, look)}</svg>`;
}
