/** Small drawings that show what each preset changes: always the same room, or the same house. */
import type { AtmosphereId } from './atmospheres.ts';

/**
 * Only the sky and the light are required; an optional feature that is missing is not drawn. Each
 * drawing reads just a part of this: the room ignores leaves, snow and rain, and the house ignores
 * the view, the clutter and the plants.
 */
export interface Scene {
  sky: readonly [top: string, bottom: string];
  /** The color and opacity of the light that lies over everything. */
  light: readonly [color: string, opacity: number];
  /** Sunlight that falls in through the window. */
  sun?: readonly [color: string, opacity: number];
  isLampOn?: boolean;
  outside?: 'garden' | 'city' | 'sea';
  /**
   * The color of the tree crowns. Null means bare branches and has to be written out, because a
   * preset without this field inherits the green of `UNCHANGED`.
   */
  leaves?: string | null;
  hasSnow?: boolean;
  hasRain?: boolean;
  isUntidy?: boolean;
  hasPlants?: boolean;
}

/**
 * The base of each preset scene. Its light has opacity 0, so the layer of light is there but can't
 * be seen.
 */
export const UNCHANGED: Scene = { sky: ['#c4d5de', '#e9eef0'], light: ['#ffffff', 0], leaves: '#7d9b6a' };

/**
 * Lists only the differences from `UNCHANGED`. The record type demands an entry for each preset,
 * even an empty one: `tidy` ends in the unchanged room, and only the scene before it shows
 * clutter.
 */
const SCENES: Readonly<Record<AtmosphereId, Partial<Scene>>> = {
  morning: { sky: ['#f3d9b0', '#fdf1da'], light: ['#ffd08a', 0.14], sun: ['#ffe2a3', 0.7] },
  noon: { sky: ['#7fc0ea', '#d8effb'], light: ['#ffffff', 0.16], sun: ['#ffffff', 0.45] },
  evening: { sky: ['#4a5f94', '#e59a6b'], light: ['#5a3b5c', 0.28], isLampOn: true },
  night: { sky: ['#0d1530', '#27335c'], light: ['#0b1230', 0.58], isLampOn: true },
  backlit: { sky: ['#fffdf3', '#fff3cf'], light: ['#3b2f2a', 0.34], sun: ['#fff7df', 0.85] },
  cinematic: { sky: ['#2f6f7a', '#e0a070'], light: ['#123c46', 0.4], sun: ['#ffab5e', 0.5], isLampOn: true },
  cold: { sky: ['#a9c3d8', '#dbe8f2'], light: ['#5f93c4', 0.28] },
  godRays: { sky: ['#ffe9b5', '#fff8e4'], light: ['#4a3a2a', 0.24], sun: ['#fff0c0', 1] },
  studio: { sky: ['#f2f2f0', '#fafafa'], light: ['#ffffff', 0.4] },
  spring: { sky: ['#a8d4ec', '#e6f4f7'], light: ['#ffe4ef', 0.08], leaves: '#eeb1c4' },
  summer: { sky: ['#4fa5df', '#c9e8f8'], light: ['#fff3b0', 0.08], leaves: '#3f8a45' },
  autumn: { sky: ['#c9c4b8', '#efe4cf'], light: ['#e0984a', 0.12], leaves: '#d2762f' },
  winter: { sky: ['#b8c6d1', '#eef2f5'], light: ['#dfeaf5', 0.12], leaves: null, hasSnow: true },
  rain: { sky: ['#76838c', '#a9b3b8'], light: ['#4d5f6c', 0.3], hasRain: true },
  garden: { outside: 'garden' },
  city: { outside: 'city' },
  sea: { outside: 'sea' },
  tidy: {},
  plants: { hasPlants: true },
};

/**
 * The preset comes last so that its values win, including the null leaves of `winter`. The merge
 * is shallow: a preset replaces both colors of the sky together, while `garden` keeps the whole
 * unchanged sky.
 */
export const sceneOf = (id: AtmosphereId): Scene => ({ ...UNCHANGED, ...SCENES[id] });

/** Returns the scene before the change, if it can't be seen from the result alone what has changed. */
export function sceneBefore(id: AtmosphereId): Scene | null {
  if (id === 'tidy') return { ...UNCHANGED, isUntidy: true };
  return id === 'plants' ? UNCHANGED : null;
}

/**
 * Builds the picture as text and returns it as an address for an `img` element. Each image is a
 * document of its own, so the ids `sky` and `glow` can repeat on the page without a clash.
 */
export function sceneAddress(kind: 'room' | 'house', scene: Scene): string {
  const [top, bottom] = scene.sky;
  const [light, opacity] = scene.light;
  // A gradient runs from left to right by default. These end points turn it, so that `top` is
  // really at the top.
  const sky = `<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${top}"/><stop offset="1" stop-color="${bottom}"/></linearGradient>`;
  const glow = `<radialGradient id="glow"><stop stop-color="#ffd48a" stop-opacity=".85"/><stop offset="1" stop-color="#ffd48a" stop-opacity="0"/></radialGradient>`;
  // A sheet over the full 240 by 160 units. The drawing functions decide where to insert it,
  // because it tints only what was drawn before it.
  const veil = `<path fill="${light}" opacity="${opacity}" d="M0 0h240v160H0z"/>`;
  const drawing = kind === 'room' ? drawRoom(scene, veil) : drawHouse(scene, veil);
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="320" viewBox="0 0 240 160"><defs>${sky}${glow}</defs>${drawing}</svg>`;
  // The encoding is necessary: the colors and `url(#sky)` contain `#`, which would otherwise start
  // the fragment of the address and cut the picture off.
  return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
}

const area = (fill: string, d: string, more = '') => `<path fill="${fill}" d="${d}" ${more}/>`;
/**
 * Without `fill="none"`, SVG would fill open curves with black.
 */
const stroke = (color: string, width: number, d: string, more = '') =>
  `<path fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" d="${d}" ${more}/>`;
const dot = (fill: string, x: number, y: number, radius: number) =>
  `<circle fill="${fill}" cx="${x}" cy="${y}" r="${radius}"/>`;

/**
 * These use the coordinates of the window pane in `drawRoom`, x 22 to 124 and y 18 to 92, and are
 * squeezed together with it. If the pane moves, they have to move too.
 */
const VIEWS: Readonly<Record<NonNullable<Scene['outside']>, string>> = {
  garden:
    area('#8fb878', 'M22 66q24-10 50-4t52-2v32H22z') +
    [32, 54, 88, 112].map((x, index) => dot(index % 2 ? '#4e8a4b' : '#69a05a', x, 56, 14)).join('') +
    stroke('#6b4f3a', 3, 'M54 66v16M112 66v16'),
  city:
    area('#7d8b99', 'M22 52h16v40H22zM62 38h14v54H62zM104 46h20v46h-20z') +
    area('#5f6d7b', 'M36 34h20v58H36zM80 26h18v66H80z') +
    stroke(
      '#f4dfa0',
      2,
      'M42 42h8M42 52h8M42 62h8M86 34h6M86 44h6M86 54h6M86 64h6M110 56h8M110 66h8',
      'stroke-dasharray="3 3"',
    ),
  sea:
    area('#3f87a8', 'M22 58h102v34H22z') +
    stroke('#cfe6ee', 1.5, 'M32 66h18M66 64h22M96 72h18M42 78h26M80 84h24') +
    area('#ffffff', 'M92 40l12 18H92zM88 60h20l-4 5H92z'),
};

const CLUTTER =
  area('#f5f2ea', 'M24 128l16-5 7 9-16 5zM60 142l15 2-2 9-15-2zM136 144l13-7 6 9-13 7z') +
  area('#b98b5e', 'M88 124h24v18H88z') +
  stroke('#92683f', 1.5, 'M88 130h24M100 124v18') +
  stroke('#2f3338', 1.8, 'M20 148q18-12 28 0t26-3 22 7 24-4') +
  area('#c8574f', 'M164 134q10-10 22-2l6 9h-30z') +
  area('#4f7ea8', 'M150 78l16-6 8 14-18 4z') +
  dot('#d9b04c', 206, 142, 6);

/**
 * Drawn around the origin with the pot standing at y 3, so a translation sets it on the floor and
 * a scale lets it grow from there. The dots sit at the tips of the five stems, so both lists of
 * coordinates belong together.
 */
const PLANT =
  stroke('#3f7a45', 3, 'M0-14q-3-20-16-28M0-14q0-24 2-38M0-14q4-18 17-25M0-14q-6-10-17-11M0-14q7-8 18-8') +
  [
    [-16, -43],
    [2, -54],
    [17, -40],
    [-17, -26],
    [18, -23],
  ]
    .map(([x = 0, y = 0]) => dot('#5b9a58', x, y, 6.5))
    .join('') +
  area('#c47f54', 'M-9-16H9L6 3H-6z');

/**
 * The remainders scatter the 42 streaks without random numbers, so the picture is the same each
 * time. Index 3 starts at x 273 % 244 = 29 and y 201 % 146 = 55.
 */
const RAIN = stroke(
  '#dde8ee',
  1.4,
  Array.from({ length: 42 }, (_, index) => `M${(index * 91) % 244} ${(index * 67) % 146}l-4 14`).join(''),
  'opacity=".75"',
);

/**
 * Later parts cover earlier ones. Furniture and clutter come before the veil and take on its
 * light; the window, the plants and the lamp come after it and keep their colors, so the shade of
 * a lit lamp is drawn a second time. The beam on the floor has 0.6 of the sun's opacity, so 0.7
 * becomes 0.42. An opacity of exactly 1 also adds three shafts of light, so changing that value in
 * `godRays` would remove them.
 */
function drawRoom({ outside, sun, isLampOn, isUntidy, hasPlants }: Scene, veil: string): string {
  return [
    area('#ded7cb', 'M0 0h240v112H0z'),
    area('#b99c7a', 'M0 112h240v48H0z'),
    stroke('#a98b69', 1, 'M0 124h240M0 140h240M60 112l-24 48M120 112v48M180 112l24 48'),
    area('#e8e1d5', 'M66 132q56-16 126 0-60 20-126 0z'),
    area('#8a9aa0', 'M150 26h36v26h-36z'),
    area('#dfe6e4', 'M153 29h30v20h-30z'),
    area('#7b8d84', 'M124 76q0-8 8-8h68q8 0 8 8v22h-84z'),
    area('#90a398', 'M116 88q8-4 12 4v8h76v-8q4-8 12-4v30h-100z'),
    area('#4d4439', 'M122 118h5v7h-5zM205 118h5v7h-5z'),
    stroke('#4a4640', 2, 'M226 122V54M219 123h14'),
    area('#f0e4cc', 'M218 40h16l5 16h-26z'),
    isUntidy ? CLUTTER : '',
    veil,
    // The window and the lamp are lights themselves, so the light of the room does not change them.
    '<g transform="matrix(.92 0 0 1 -4 0)">',
    area('#f7f5f0', 'M18 14h110v82H18z'),
    area('url(#sky)', 'M22 18h102v74H22z'),
    outside ? VIEWS[outside] : '',
    stroke('#f7f5f0', 3, 'M73 18v74'),
    sun ? area(sun[0], 'M22 92h102l52 68H52z', `opacity="${sun[1] * 0.6}"`) : '',
    sun && sun[1] === 1
      ? area(sun[0], 'M22 18h24l84 142h-40zM60 18h22l94 142h-36zM98 18h22l102 142h-36z', 'opacity=".5"')
      : '',
    '</g>',
    hasPlants
      ? `<g transform="translate(212 140)">${PLANT}</g><g transform="translate(22 140) scale(1.1)">${PLANT}</g>`
      : '',
    isLampOn ? area('#ffe3a8', 'M218 40h16l5 16h-26z') + area('url(#glow)', 'M146-32h160v160H146z') : '',
  ].join('');
}

/**
 * The veil follows the walls and trees but precedes the windows and the door, so lit windows stay
 * bright at night. Snowflakes and rain come last and fall in front of everything.
 */
function drawHouse({ sun, isLampOn, leaves, hasSnow, hasRain }: Scene, veil: string): string {
  const window = isLampOn ? '#ffdf9a' : '#9fb7c4';
  // The origin is the foot of the trunk at y 124, so a smaller tree still stands on the ground.
  // Without a leaf color, only the trunk and branches remain.
  const tree = (x: number, size: number) =>
    `<g transform="translate(${x} 124) scale(${size})">${stroke('#5f4a3a', 5, 'M0 0v-40')}${stroke('#5f4a3a', 2.5, 'M0-26l-14-20M0-32l13-20M0-38l-4-24M-8-37l-12-5M8-43l12-3')}${
      leaves ? dot(leaves, -12, -46, 15) + dot(leaves, 12, -48, 16) + dot(leaves, 0, -62, 16) : ''
    }</g>`;
  // For the ground, snow takes precedence over rain. Autumn is recognized by its leaf color, so a
  // new color in `SCENES` has to be changed here as well.
  return [
    area('url(#sky)', 'M0 0h240v160H0z'),
    sun ? dot(sun[0], 206, 26, 12) : '',
    area(hasSnow ? '#f4f7f9' : hasRain ? '#6f7a70' : leaves === '#d2762f' ? '#a99a5e' : '#8faa74', 'M0 118h240v42H0z'),
    area('#efeae0', 'M62 62h116v62H62z'),
    area('#b08d68', 'M62 62h46v62H62z'),
    area(hasSnow ? '#ffffff' : '#4b4f54', 'M54 52h132v11H54z'),
    area(hasSnow ? '#e6ecf0' : '#d5cfc2', 'M112 124h26l16 36H96z'),
    tree(30, 1),
    tree(212, 0.8),
    veil,
    area(window, 'M116 74h54v30h-54zM72 74h18v18H72z'),
    stroke('#4b4f54', 2, 'M143 74v30'),
    area('#5a4636', 'M92 86h12v38H92z'),
    hasSnow
      ? [14, 52, 84, 128, 166, 196, 228, 40, 110, 180]
          .map((x, index) => dot('#ffffff', x, 14 + ((index * 37) % 100), 2))
          .join('')
      : '',
    hasRain ? RAIN : '',
  ].join('');
}
