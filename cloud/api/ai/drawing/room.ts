/** Draws the interior that a prompt describes. The same prompt and seed give the same picture. */

import { darker, lighter, luminance, mix, rgbOf } from './colors.ts';
import { drawFacade } from './facade.ts';
import * as furniture from './furniture.ts';
import { createSeededRandom } from './seededRandom.ts';
import { backWall, floor, type RoomShape, structures } from './surfaces.ts';
import { box, createShades, escapeText, line, oval, type Point, path, polygon, type Shades } from './svg.ts';
import {
  type Finish,
  type Light,
  type Look,
  type RoomDescription,
  type RoomKind,
  readRoomDescription,
} from './words.ts';

export interface RoomRequest {
  prompt: string;
  width: number;
  height: number;
  /** Varies everything that the prompt doesn't specify. */
  seed: number;
  /** Colors of the reference pictures, used where the prompt names none. */
  palette?: readonly string[];
}

/** A material without a named part covers the wall; a color without one is used for the furniture. */
const WALL_FINISHES: readonly Finish[] = ['marble', 'tile', 'brick', 'concrete', 'stone'];

/** Matching colors of walls, woods and fabrics, used where the prompt names none. */
const SCHEMES = [
  { wall: '#e9e2d6', wood: '#c29a6b', main: '#8a9a83', rug: '#e6dccb' },
  { wall: '#dfe0da', wood: '#b48a5e', main: '#c9b9a2', rug: '#d9d2c5' },
  { wall: '#e6dcd0', wood: '#8c6243', main: '#b9714f', rug: '#e9dfce' },
  { wall: '#d8dcda', wood: '#caa67a', main: '#5b7385', rug: '#e8e3d8' },
  { wall: '#ece7de', wood: '#a67c53', main: '#a8a091', rug: '#cfc4b1' },
] as const;

/**
 * `sky` runs from top to bottom, `strength` is the opacity of the veil, and `glow` scales the
 * light of the fire. The veil has no strength at night, because `atmosphere` darkens the picture
 * in another way.
 */
const LIGHT_TINTS: Record<Light, { sky: [string, string]; veil: string; strength: number; glow: number }> = {
  day: { sky: ['#cfe3ee', '#f6f3ea'], veil: '#fff4dc', strength: 0.1, glow: 0.5 },
  evening: { sky: ['#e9a66f', '#f6d9a8'], veil: '#c9702c', strength: 0.2, glow: 0.85 },
  night: { sky: ['#141d33', '#2e3a58'], veil: '#10162b', strength: 0, glow: 1 },
};

/**
 * Lengths in the picture are multiples of `unit`, so furniture keeps its proportions in any
 * format: 1000 by 1000 pixels give about 119. The scene is drawn before the text is put together,
 * so `shades.definitions()` runs after the drawing functions have used `shades`.
 */
export function drawRoom(request: RoomRequest): string {
  const { width, height, prompt, seed } = request;
  const description = readRoomDescription(prompt);
  const random = createSeededRandom(seed);
  // Wide rooms show more of their width; in high rooms the furniture is closer.
  const unit = Math.min(Math.max(height / 8.4, width / 13), width / 7.8, height / 7.4);
  const shades = createShades();
  const scene =
    description.room === 'facade'
      ? drawFacade({ width, height, unit, description, shades, random })
      : drawInterior(request, description, unit, shades, random);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">
<defs>${definitions(unit, description.light)}${structures(seed, unit)}${shades.definitions()}</defs>
${scene}${atmosphere(width, height, description.light)}${caption(prompt, width, height)}</svg>`;
}

function drawInterior(
  request: RoomRequest,
  description: RoomDescription,
  unit: number,
  shades: Shades,
  random: () => number,
): string {
  const { width, height, palette = [] } = request;
  // The first use of `random` in an interior. The floor and the wall pictures draw from the same
  // sequence, so another call in between changes the rest of the picture for existing seeds.
  const scheme = SCHEMES[Math.floor(random() * SCHEMES.length)] ?? SCHEMES[0];
  const { looks, accent, light, room } = description;
  // Takes the first wooden look of the table, the accent and the floor, so that furniture matches
  // wood named for another part.
  const wood = [looks.table, accent, looks.floor].find((look) => look?.finish === 'wood')?.color ?? scheme.wood;
  const isTiled = room === 'bathroom' || room === 'kitchen';
  // Set when the accent is a wall material. It then covers the wall and is no longer used for the
  // furniture below.
  const named = accent && WALL_FINISHES.includes(accent.finish) ? accent : null;
  // A wall named in the prompt wins, then an accent that covers walls, then the first reference
  // color in a lighter tone, then the scheme.
  const wall: Look = looks.wall ??
    named ?? {
      color: palette[0] ? lighter(palette[0], 0.45) : wallFor(accent, scheme.wall),
      finish: room === 'bathroom' ? 'tile' : 'paint',
    };
  // Without a named floor, bathrooms and kitchens get stone and the other rooms wood. A wooden
  // accent sets the color of that wood directly.
  const ground: Look =
    looks.floor ??
    (isTiled
      ? { color: '#d3cbbd', finish: 'stone' }
      : { color: accent?.finish === 'wood' ? accent.color : mix(scheme.wood, '#d8c09a', 0.35), finish: 'wood' });
  // The furniture takes its own color first, then an accent that went neither to the wall nor to
  // the wood, then the second reference color.
  const main =
    looks.main?.color ?? (accent && !named && accent.finish !== 'wood' ? accent.color : (palette[1] ?? scheme.main));
  // Metal has to stand out from the wall, so dark walls get a golden tone and light ones a dark
  // tone.
  const metal = luminance([...rgbOf(wall.color)]) < 110 ? '#b99247' : '#4a443d';
  const paints = {
    main: room === 'bathroom' && !looks.main ? '#f4f1ea' : main,
    wood: looks.table?.color ?? wood,
    metal,
    shades,
  };

  const shape = shapeRoom(width, height, unit);
  // Middle of the visible back wall, which starts at the corner and not at the left edge, moved
  // slightly to the right.
  const center = (shape.corner.x + width) / 2 + 0.1 * unit;
  const base = shape.corner.bottom + 0.62 * unit;
  // Later parts cover earlier ones, so surfaces come first, then light on the floor, then
  // furniture.
  return [
    floor(shape, ground, random),
    backWall(shape, wall),
    sideWall(shape, wall.color, light, looks.curtain?.color ?? '#f1eadf'),
    trims(shape, wall.color),
    sunOnFloor(shape, light),
    furnish(room, { shape, center, base, unit, description, paints, rug: looks.rug?.color ?? scheme.rug, random }),
  ].join('');
}

/** A color without a named part is used for the furniture, so the wall gets only a hint of it. */
function wallFor(accent: Look | null, usual: string): string {
  // A wooden accent doesn't tint the wall, because it already colors furniture and possibly the
  // floor.
  return accent && accent.finish !== 'wood' ? mix(usual, lighter(accent.color, 0.6), 0.4) : usual;
}

/**
 * Places the corner between side wall and back wall, and the eye point towards which lines
 * converge. For 1000 by 1000 pixels and a unit of 119, the floor begins at 720, the ceiling ends
 * at about 53, and the corner is at x = 60, because five units left of the middle would lie
 * outside the picture.
 */
function shapeRoom(width: number, height: number, unit: number): RoomShape {
  const bottom = height - Math.max(2.3 * unit, height * 0.28);
  const top = Math.max(0.35 * unit, Math.min(bottom - 5.6 * unit, height * 0.09));
  const x = Math.max(0.06 * width, width / 2 - 5 * unit);
  return { width, height, unit, corner: { x, top, bottom }, eye: [width * 0.56, bottom - 2.5 * unit] };
}

function sideWall({ corner, eye, unit }: RoomShape, color: string, light: Light, curtain: string): string {
  /** Returns a point on the side wall from its nearness to the viewer and its height above the floor. */
  const at = (near: number, high: number): Point => {
    const y = corner.bottom + (corner.top - corner.bottom) * high;
    // Stretches the corner edge away from the eye point. A nearness of 1 is the corner itself;
    // larger values move left and spread top and bottom apart, which gives the perspective.
    return [eye[0] + (corner.x - eye[0]) * near, eye[1] + (y - eye[1]) * near];
  };
  const pane = (near: number, far: number, low: number, high: number) => [
    at(near, high),
    at(far, high),
    at(far, low),
    at(near, low),
  ];
  // A bright frame would seem to shine at night.
  const frame = light === 'night' ? '#5d564d' : '#f7f4ee';
  // The wall reaches to nearness 3, beyond the left edge of the picture. The two panes leave a
  // strip from 1.34 to 1.36 free, where the frame shows as a bar, and the curtain comes last
  // because it overlaps the window.
  return [
    polygon([at(1, 1), at(3, 1), at(3, 0), at(1, 0)], darker(color, 0.16)),
    polygon(pane(1.09, 1.62, 0.06, 0.87), frame),
    polygon(pane(1.11, 1.34, 0.09, 0.85), 'url(#sky)'),
    polygon(pane(1.36, 1.6, 0.09, 0.85), 'url(#sky)'),
    line(at(1.1, 0.6), at(1.61, 0.6), frame, 0.05 * unit),
    polygon(pane(1.03, 1.14, 0.01, 0.93), lighter(curtain, 0.15), 'opacity="0.93"'),
    ...[1.05, 1.075, 1.1, 1.12].map((near) =>
      line(at(near, 0.93), at(near, 0.01), darker(curtain, 0.2), 0.03 * unit, 'opacity="0.7"'),
    ),
    line(at(1.02, 0.94), at(1.9, 0.94), '#5d5348', 0.04 * unit),
  ].join('');
}

function trims({ corner, eye, width, unit }: RoomShape, wall: string): string {
  const ceiling = lighter(wall, 0.7);
  // The same point as `at(3, 1)` in `sideWall`, so ceiling and side wall share one edge. Change
  // both together.
  const nearCorner: Point = [eye[0] + (corner.x - eye[0]) * 3, eye[1] + (corner.top - eye[1]) * 3];
  return [
    polygon([[corner.x, corner.top], [width, corner.top], [width, -10], [nearCorner[0], -10], nearCorner], ceiling),
    box(corner.x, corner.bottom - 0.2 * unit, width - corner.x, 0.2 * unit, lighter(wall, 0.55)),
    line([corner.x, corner.bottom], [width, corner.bottom], darker(wall, 0.45), 0.03 * unit, 'opacity="0.6"'),
    line([corner.x, corner.top], [corner.x, corner.bottom], darker(wall, 0.3), 0.03 * unit, 'opacity="0.5"'),
    box(corner.x, corner.top, width - corner.x, corner.bottom - corner.top, 'url(#wall-light)'),
  ].join('');
}

/**
 * Draws one patch for each window pane. The near edge moves 1.25 times as far as the far edge, so
 * the patches spread towards the viewer.
 */
function sunOnFloor({ corner, unit }: RoomShape, light: Light): string {
  if (light === 'night') return '';
  const { x, bottom } = corner;
  const patch = (shift: number) =>
    polygon(
      [
        [x + (0.1 + shift) * unit, bottom + 0.5 * unit],
        [x + (1.7 + shift) * unit, bottom + 0.28 * unit],
        [x + (3.3 + shift * 1.25) * unit, bottom + 1.5 * unit],
        [x + (1.1 + shift * 1.25) * unit, bottom + 1.95 * unit],
      ],
      light === 'day' ? '#fff6dc' : '#ffcb8a',
      'opacity="0.4" filter="url(#haze)"',
    );
  return patch(-0.9) + patch(1.25);
}

/**
 * What `furnish` needs to place things: `center` is the x position in the middle of the group,
 * `base` the y position where most furniture stands, and larger y values are closer to the viewer.
 */
interface Setting {
  shape: RoomShape;
  center: number;
  base: number;
  unit: number;
  description: RoomDescription;
  paints: furniture.FurnitureColors;
  rug: string;
  random: () => number;
}

/**
 * Prepares the shared pieces first, then returns those of the room from back to front. Rooms
 * without a branch of their own get the seating group at the end.
 */
function furnish(room: RoomKind, setting: Setting): string {
  const { shape, center, base, unit: u, description, paints, rug } = setting;
  const { extras } = description;
  const right = shape.width - 1.15 * u;
  // Turns a height above the floor, in units, into a y position.
  const wallHeight = (high: number) => shape.corner.bottom - high * u;
  const has = (extra: Parameters<typeof extras.has>[0]) => extras.has(extra);
  // Stays at least 0.75 units right of the corner in narrow pictures; the plant below is kept 1.15
  // units from the right edge in the same way.
  const lamp = furniture.floorLamp(
    { x: Math.max(shape.corner.x + 0.75 * u, center - 3.45 * u), y: base - 0.25 * u, u },
    paints,
  );
  const green = furniture.plant({ x: Math.min(right, center + 3.7 * u), y: base + 0.05 * u, u: 1.05 * u }, paints);
  // Drawn even if the room doesn't show them, so `random` advances equally whatever extras the
  // prompt names.
  const pictures = wallPictures(center, wallHeight(3.95), u, paints.main, setting.random);
  const shelf = has('shelf') ? shelves(center + 2.3 * u, wallHeight(4.3), u, paints) : '';
  const pendants = (places: readonly number[], high: number) =>
    places
      .map((at) =>
        furniture.pendant({ x: center + at * u, y: wallHeight(high), u: 0.82 * u }, { ...paints, metal: '#b58d4a' }),
      )
      .join('');

  // Pictures and lamps depend on the prompt here, while the carpet is part of the room.
  if (room === 'bedroom') {
    return [
      carpet(center, base + 0.95 * u, 3.9 * u, rug, u),
      has('art') ? pictures : '',
      furniture.bed({ x: center, y: base + 0.35 * u, u: 0.98 * u }, paints),
      has('plant') ? green : '',
      has('pendant') ? pendants([-2.9, 2.9], 3.5) : '',
    ].join('');
  }
  // Stands almost at the wall instead of at `base`, and has no carpet. Its three pendants don't
  // depend on the prompt.
  if (room === 'kitchen') {
    return (
      furniture.kitchen({ x: center, y: shape.corner.bottom + 0.12 * u, u: 1.02 * u }, paints) +
      pendants([-1.6, 0, 1.6], 3.35) +
      (has('plant') ? green : '')
    );
  }
  if (room === 'dining') {
    // `shelf` is empty unless the prompt asks for one, so the wall may stay bare.
    return [
      carpet(center, base + 0.7 * u, 3.7 * u, rug, u),
      shelf,
      furniture.diningSet({ x: center, y: base + 0.2 * u, u }, paints),
      pendants([-1.05, 1.05], 3.1),
      green,
    ].join('');
  }
  if (room === 'bathroom') {
    return [
      roundMirror(center - 0.3 * u, wallHeight(3.5), u),
      green,
      furniture.bathtub({ x: center - 0.3 * u, y: base + 0.5 * u, u }, paints),
    ].join('');
  }
  if (room === 'office') {
    // The wall isn't left empty: shelves take the place of pictures unless the prompt asks for
    // art.
    return [
      has('art') ? pictures : shelves(center - 0.4 * u, wallHeight(4.45), u, paints),
      furniture.desk({ x: center - 0.1 * u, y: base + 0.05 * u, u }, paints),
      has('lamp') ? lamp : '',
      green,
    ].join('');
  }
  // One thing hangs or stands at the wall: a fireplace before a mirror, a mirror before a shelf,
  // and pictures if none is named. With a fireplace, two armchairs at the sides replace the sofa,
  // which would hide the fire, and the plant must be asked for.
  return [
    has('fireplace')
      ? fireplace(center + 0.2 * u, shape.corner.bottom, u, paints)
      : has('mirror')
        ? roundMirror(center, wallHeight(3.7), u)
        : shelf || pictures,
    carpet(center - 0.2 * u, base + 0.92 * u, 3.5 * u, rug, u),
    has('pendant') && !has('lamp') ? '' : lamp,
    has('fireplace')
      ? furniture.armchair({ x: center - 2.35 * u, y: base + 0.5 * u, u: 1.12 * u }, paints) +
        furniture.armchair({ x: center + 2.6 * u, y: base + 0.5 * u, u: 1.12 * u }, paints)
      : furniture.sofa({ x: center, y: base, u }, paints),
    has('fireplace') && !has('plant') ? '' : green,
    furniture.coffeeTable({ x: center - 0.15 * u, y: base + 1.12 * u, u }, paints),
    has('pendant') ? pendants([0], 4.25) : '',
  ].join('');
}

/**
 * The back edge is 0.86 and the front edge 1.06 times the radius, so the carpet looks flat on the
 * floor. A smaller shape in the plain color leaves a darker border.
 */
function carpet(x: number, y: number, radius: number, color: string, u: number): string {
  const [top, bottom] = [y - 0.42 * u, y + 0.5 * u];
  const inner = 0.12 * u;
  return [
    polygon(
      [
        [x - radius * 0.86, top],
        [x + radius * 0.86, top],
        [x + radius * 1.06, bottom],
        [x - radius * 1.06, bottom],
      ],
      darker(color, 0.1),
    ),
    polygon(
      [
        [x - radius * 0.86 + inner, top + inner * 0.4],
        [x + radius * 0.86 - inner, top + inner * 0.4],
        [x + radius * 1.06 - inner * 1.3, bottom - inner * 0.5],
        [x - radius * 1.06 + inner * 1.3, bottom - inner * 0.5],
      ],
      color,
    ),
  ].join('');
}

/** Draws two framed abstract pictures in the colors of the room. */
function wallPictures(x: number, y: number, u: number, color: string, random: () => number): string {
  // Shadow, frame, paper and motif lie on top of each other in this order. The motif has to bring
  // its own absolute position.
  const framed = (left: number, top: number, width: number, height: number, shapes: string) =>
    box(left + 0.05 * u, top + 0.07 * u, width, height, '#1a1310', 0, 'opacity="0.22" filter="url(#soft)"') +
    box(left, top, width, height, '#5b4a3a') +
    box(left + 0.05 * u, top + 0.05 * u, width - 0.1 * u, height - 0.1 * u, '#f3eee4') +
    shapes;
  // The one random value in the pictures: a sun with a radius of 0.2 to 0.3 units.
  const sun = 0.2 + random() * 0.1;
  // At 1.2 units of width, the first picture ends at -0.08 and the second begins at 0.1, which
  // leaves 0.18 units between them.
  const [first, second] = [x - 1.28 * u, x + 0.1 * u];
  return [
    framed(
      first,
      y,
      1.2 * u,
      1.55 * u,
      oval(first + 0.6 * u, y + 0.58 * u, sun * u, sun * u, mix(color, '#d98f57', 0.6)) +
        path(`M${first + 0.18 * u} ${y + 1.28 * u} q${0.42 * u} ${-0.62 * u} ${0.84 * u} 0 Z`, color),
    ),
    framed(
      second,
      y,
      1.2 * u,
      1.55 * u,
      path(
        `M${second + 0.3 * u} ${y + 1.25 * u} v${-0.55 * u} a${0.3 * u} ${0.3 * u} 0 0 1 ${0.6 * u} 0 v${0.55 * u} Z`,
        darker(color, 0.2),
      ) + oval(second + 0.6 * u, y + 0.36 * u, 0.12 * u, 0.12 * u, '#c9a26b'),
    ),
  ].join('');
}

function shelves(x: number, y: number, u: number, { wood, main }: furniture.FurnitureColors): string {
  const tints = [main, '#e9e1d2', darker(main, 0.35), '#b98b5e', lighter(main, 0.4), '#6b6255'];
  // Books stand on `top` and grow upwards. `shift` changes heights and colors, so two boards don't
  // look alike without using `random`.
  const board = (top: number, shift: number) =>
    [
      ...Array.from({ length: 9 }, (_, index) => {
        // Runs through four heights from 0.42 to 0.63 units. With a shift of 0, the first books
        // take steps 0, 3, 2 and 1.
        const high = (0.42 + ((index * 7 + shift) % 4) * 0.07) * u;
        return box(
          x + (-1.45 + index * 0.15 + (index > 4 ? 0.85 : 0)) * u,
          top - high,
          0.13 * u,
          high,
          tints[(index + shift) % tints.length] ?? main,
        );
      }),
      box(x - 1.65 * u, top, 3.3 * u, 0.09 * u, wood),
      box(x - 1.65 * u, top + 0.09 * u, 3.3 * u, 0.12 * u, '#1a1310', 0, 'opacity="0.18" filter="url(#soft)"'),
    ].join('');
  return board(y + 0.55 * u, 0) + board(y + 1.5 * u, 3);
}

function roundMirror(x: number, y: number, u: number): string {
  // The smaller oval leaves a frame 0.07 units wide.
  return oval(x, y, 0.95 * u, 0.95 * u, '#b08c52') + oval(x, y, 0.88 * u, 0.88 * u, 'url(#mirror)');
}

/**
 * Builds the fireplace from back to front: stone, mantel, dark opening, glow, flames and log.
 */
function fireplace(x: number, floorY: number, u: number, { wood }: furniture.FurnitureColors): string {
  const stone = '#ddd5c8';
  return [
    box(x - 1.7 * u, floorY - 2.55 * u, 3.4 * u, 2.55 * u, stone, 0.04 * u),
    box(x - 1.95 * u, floorY - 2.7 * u, 3.9 * u, 0.2 * u, wood, 0.03 * u),
    box(x - 1.02 * u, floorY - 1.6 * u, 2.04 * u, 1.6 * u, '#231a15', 0.05 * u),
    oval(x, floorY - 0.45 * u, 1.9 * u, 1.5 * u, 'url(#glow)'),
    ...[-0.42, 0, 0.4].map((at, index) =>
      path(
        `M${x + (at - 0.24) * u} ${floorY - 0.22 * u} C${x + (at - 0.3) * u} ${floorY - 0.7 * u} ${x + at * u} ${floorY - 0.7 * u} ${x + (at + 0.03) * u} ${floorY - (1.15 + (index % 2) * 0.2) * u} C${x + (at + 0.12) * u} ${floorY - 0.75 * u} ${x + (at + 0.34) * u} ${floorY - 0.6 * u} ${x + (at + 0.24) * u} ${floorY - 0.22 * u} Z`,
        index % 2 ? '#ffc65c' : '#f08a34',
      ),
    ),
    box(x - 0.8 * u, floorY - 0.27 * u, 1.6 * u, 0.17 * u, '#4a3224', 0.08 * u),
  ].join('');
}

/** Returns the SVG filters and gradients that the furniture uses. */
export function definitions(unit: number, light: Light): string {
  // The ids below are used as `url(#…)` by the drawing functions, so renaming one means changing
  // its uses as well.
  const { sky, glow } = LIGHT_TINTS[light];
  // Widens the filter area far beyond the shape, because SVG cuts off a blur at its border. Flat
  // shadows need the extra height most.
  const blur = (id: string, radius: number) =>
    `<filter id="${id}" x="-0.5" y="-0.9" width="2" height="2.8"><feGaussianBlur stdDeviation="${radius}"/></filter>`;
  // Each stop is a position, a color and an opacity, which is 1 if left out.
  const stops = (...list: readonly (readonly [number, string, number?])[]) =>
    list
      .map(([at, color, opacity = 1]) => `<stop offset="${at}" stop-color="${color}" stop-opacity="${opacity}"/>`)
      .join('');
  return [
    blur('soft', unit * 0.09),
    blur('haze', unit * 0.07),
    `<linearGradient id="sky" x1="0" y1="0" x2="0" y2="1">${stops([0, sky[0]], [1, sky[1]])}</linearGradient>`,
    `<linearGradient id="wall-light" x1="0" y1="0" x2="1" y2="0.5">${stops([0, '#fff6e2', light === 'night' ? 0.02 : 0.34], [0.45, '#fff6e2', 0], [1, '#20150e', 0.2])}</linearGradient>`,
    `<radialGradient id="glow">${stops([0, '#ffdf9e', 0.72 * glow], [0.45, '#ffd287', 0.26 * glow], [1, '#ffc974', 0])}</radialGradient>`,
    `<linearGradient id="shade" x1="0" y1="0" x2="0" y2="1">${stops([0, '#f3dfb9'], [1, '#fff3d6'])}</linearGradient>`,
    `<linearGradient id="mirror" x1="0" y1="0" x2="1" y2="1">${stops([0, '#e6eef0'], [0.5, '#bccbd0'], [1, '#dfe7e8'])}</linearGradient>`,
    `<radialGradient id="vignette" cx="0.52" cy="0.46" r="0.78">${stops([0.55, '#160f0a', 0], [1, '#160f0a', 0.36])}</radialGradient>`,
    `<radialGradient id="lamplight" cx="0.42" cy="0.56" r="0.72">${stops([0, '#ffe6bd'], [0.38, '#d9ac80'], [0.72, '#6f6273'], [1, '#2b3050'])}</radialGradient>`,
    `<linearGradient id="caption" x1="0" y1="0" x2="0" y2="1">${stops([0, '#0d0907', 0], [1, '#0d0907', 0.55])}</linearGradient>`,
  ].join('');
}

/**
 * Covers the whole picture in layers: at night the lamplight, then the veil, then darker edges.
 * Multiplying can only darken, so the bright middle of the gradient keeps most of the color there.
 */
function atmosphere(width: number, height: number, light: Light): string {
  const { veil, strength } = LIGHT_TINTS[light];
  // At night, only areas near the lamps keep their colors.
  const dark =
    light === 'night' ? box(0, 0, width, height, 'url(#lamplight)', 0, 'style="mix-blend-mode:multiply"') : '';
  return dark + box(0, 0, width, height, veil, 0, `opacity="${strength}"`) + box(0, 0, width, height, 'url(#vignette)');
}

/** Writes the prompt into the picture. */
function caption(prompt: string, width: number, height: number): string {
  // Text is 1.6% of the shorter side, but at least 10 pixels so that it stays readable in small
  // pictures.
  const size = Math.max(10, Math.min(width, height) * 0.016);
  const words = prompt.replace(/\s+/g, ' ').trim();
  // Korean letters are about twice as wide as Latin ones.
  const room = (width - 4 * size) / (size * 0.54);
  // Counts in widths of a Latin letter. A picture of 1000 by 1000 pixels has a text size of 16 and
  // room for about 108 Latin or 61 Korean letters.
  let used = 0;
  let shown = '';
  // Goes by whole characters, so an emoji made of two code units isn't cut in half.
  for (const letter of words) {
    used += letter > '\u1100' ? 1.75 : 1;
    // Checked before the letter is added, so the ellipsis takes the place of the first one that
    // doesn't fit.
    if (used > room) {
      shown += '…';
      break;
    }
    shown += letter;
  }
  const font =
    "font-family=\"Pretendard, 'Noto Sans CJK KR', 'Noto Sans KR', 'Malgun Gothic', 'Apple SD Gothic Neo', sans-serif\"";
  // Escapes after shortening. Otherwise an entity such as `&amp;` would count as five letters and
  // could be cut apart, which breaks the SVG.
  return `${box(0, height - 4.5 * size, width, 4.5 * size, 'url(#caption)')}<text x="${1.6 * size}" y="${height - 1.4 * size}" ${font} font-size="${size}" fill="#ffffff" fill-opacity="0.86">${escapeText(shown)}</text>`;
}
