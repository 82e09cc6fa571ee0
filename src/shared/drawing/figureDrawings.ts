/** The shapes of the figures, drawn in centimeters. Each figure fills its size, because users place it by its edges. */
import type { PersonMotionKey } from '../ai/editVocabulary.ts';

/**
 * `figureSvg` uses the size as the view box and clips to it, so shapes outside it are cut off.
 */
export interface FigureDrawing {
  size: readonly [width: number, height: number];
  /**
   * SVG elements without an enclosing `svg` element, inserted as they are.
   */
  shapes: string;
}

const SKIN = '#d8b8a0';
const HAIR = '#4a3f3a';
export const CLOTHES_COLOR = '#7f95a3';
/**
 * Arms are mostly drawn in this darker tone, because they would merge with the body in
 * `CLOTHES_COLOR`.
 */
const TOP_SHADE = '#6b808e';
const TROUSERS = '#4d5964';
const TROUSERS_SHADE = '#3f4a54';
const SHOES = '#2f353b';
export const CAR_COLOR = '#8d9aa5';
const BODY_SHADE = '#74828e';
const GLASS = '#c9d8e0';
const TYRE = '#2b2f33';

/**
 * Values are inserted without escaping, so they must not contain quotes or angle brackets. Later
 * shapes cover earlier ones, which makes the order of all the sums below significant.
 */
const shape = (fill: string, d: string) => `<path fill="${fill}" d="${d}"/>`;
/**
 * The round ends reach half the width beyond the path. The car's lowest line runs from 4 to 446
 * with width 3, and so covers 2.5 to 447.5 of the 450 available.
 */
const limb = (color: string, width: number, d: string) =>
  `<path fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round" d="${d}"/>`;
/**
 * Draws a circle if `ry` is left out.
 */
const oval = (fill: string, x: number, y: number, rx: number, ry = rx) =>
  `<ellipse fill="${fill}" cx="${x}" cy="${y}" rx="${rx}" ry="${ry}"/>`;

/** The heads are drawn around their middle, and are 22 high. */
const HEADS = {
  // The face covers the hair, and the fringe and eyes go on top. With `y` at 11, the hair starts
  // exactly at the upper edge of the figure.
  front: (x: number, y: number) =>
    oval(HAIR, x, y - 1, 9, 10) +
    oval(SKIN, x, y + 1.5, 7, 9) +
    shape(HAIR, `M${x - 7.5} ${y - 1}q1-8 7.5-8t7.5 8q-4-4-7.5-4t-7.5 4z`) +
    oval(HAIR, x - 2.8, y + 1, 0.9) +
    oval(HAIR, x + 2.8, y + 1, 0.9),
  // Here the hair is drawn last and leaves only a narrow strip of skin at the bottom.
  back: (x: number, y: number) => oval(SKIN, x, y + 3, 6.5, 8) + oval(HAIR, x, y - 0.5, 9, 10.5),
  // Looks to the right, like all side views. `figureSvg` mirrors them for figures that look left.
  side: (x: number, y: number) =>
    oval(HAIR, x - 1, y - 0.5, 9, 10.5) +
    shape(SKIN, `M${x} ${y - 6}h6.5l1 5 2.4 3.4-2.4.8v3.4q0 3.4-4 3.4h-5.5z`) +
    oval(HAIR, x + 5, y - 1.5, 0.9),
};

/**
 * The body is drawn after the neck and arms to hide where they begin. Front and back differ only
 * in the last detail, the neckline.
 */
const torso = (isFront: boolean) =>
  shape(SKIN, 'M26 18h8v10h-8z') +
  limb(TOP_SHADE, 9, 'M14 38L9 62l2 20M46 38l5 24-2 20') +
  oval(SKIN, 11, 88, 4, 5) +
  oval(SKIN, 49, 88, 4, 5) +
  shape(CLOTHES_COLOR, 'M12 34q2-6 12-8h12q10 2 12 8l-4 54H16z') +
  (isFront
    ? shape(SKIN, 'M25 25.5h10l-5 9z') + limb(TOP_SHADE, 1, 'M30 35v52')
    : limb(TOP_SHADE, 1, 'M24 30q6 3 12 0'));

/**
 * The torso ends at 88 and overlaps the trousers, which start at 84, so no gap shows at the waist.
 * The head must stay last, because `withoutHead` cuts it off the end.
 */
const standing = (isFront: boolean) =>
  (isFront
    ? oval(SHOES, 21, 168, 7, 4) + oval(SHOES, 39, 168, 7, 4)
    : oval(SHOES, 21, 168, 5.5, 4) + oval(SHOES, 39, 168, 5.5, 4)) +
  shape(TROUSERS, 'M16 84h28l-1 82h-9l-4-64-4 64h-9z') +
  torso(isFront) +
  HEADS[isFront ? 'front' : 'back'](30, 11);

/**
 * The head must be last here too, for the child's side view.
 */
const standingSide =
  shape(SHOES, 'M14 164h10l9 5v3H14z') +
  shape(TROUSERS, 'M11 84h19l-3 82H15z') +
  shape(SKIN, 'M16 18h8v12h-8z') +
  shape(CLOTHES_COLOR, 'M10 38q1-12 11-12t11 14l-1 48H10z') +
  limb(TOP_SHADE, 8.5, 'M20 38l-1 24 5 20') +
  oval(SKIN, 25, 87, 4, 5) +
  HEADS.side(20, 11);

/**
 * The thighs are drawn after the torso, because they are in front of its lower edge. The shoes end
 * at 130, the height of the seated figures.
 */
const seated = (isFront: boolean) =>
  (isFront
    ? shape(TROUSERS_SHADE, 'M15 92h12v32H16zM33 92h12l-1 32H33z') +
      oval(SHOES, 21, 126, 7, 4) +
      oval(SHOES, 39, 126, 7, 4) +
      torso(true) +
      shape(TROUSERS, 'M13 80h34l1 18q-8 5-16 0h-4q-8 5-16 0z') +
      oval(SKIN, 20, 84, 5, 4) +
      oval(SKIN, 40, 84, 5, 4)
    : shape(TROUSERS_SHADE, 'M17 94h9v32h-9zM34 94h9v32h-9z') +
      oval(SHOES, 21.5, 127, 5.5, 3) +
      oval(SHOES, 38.5, 127, 5.5, 3) +
      torso(false) +
      shape(TROUSERS, 'M12 80h36l1 14q-19 7-38 0z')) + HEADS[isFront ? 'front' : 'back'](30, 11);

/**
 * Thigh and lower leg are one thick line with a rounded bend at the knee.
 */
const seatedSide =
  shape(SHOES, 'M56 122h10l9 5v3H56z') +
  limb(TROUSERS, 14, 'M20 86l38 1 3 34') +
  shape(SKIN, 'M18 18h8v12h-8z') +
  shape(CLOTHES_COLOR, 'M10 38q2-12 13-12t11 14l-2 50H11z') +
  limb(TOP_SHADE, 8.5, 'M21 38l2 24 20 14') +
  oval(SKIN, 47, 78, 5, 4) +
  HEADS.side(22, 11);

/**
 * One foot ends 10 higher than the other and its leg is darker, which shows the step even though
 * torso and head are those of the standing figure.
 */
const walking = (isFront: boolean) =>
  oval(SHOES, 22, 168, 6.5, 4) +
  oval(SHOES, 39, 158, 6, 4) +
  shape(TROUSERS_SHADE, 'M30 86h14l-1 70h-9z') +
  shape(TROUSERS, 'M16 84h17l-6 82H17z') +
  torso(isFront) +
  HEADS[isFront ? 'front' : 'back'](30, 11);

/**
 * Drawn from the far side to the near side: far arm and leg in the darker tones, then the near
 * leg, the body and the near arm. That arm has the color of the body, so a thin line separates
 * them.
 */
const walkingSide =
  limb(TOP_SHADE, 8, 'M38 38L24 58 14 74') +
  oval(SKIN, 12, 78, 4) +
  limb(TROUSERS_SHADE, 12, 'M37 90l-9 34-16 34') +
  shape(SHOES, 'M2 156l6-5 9 12-3 5z') +
  limb(TROUSERS, 13, 'M38 90l14 34 5 36') +
  shape(SHOES, 'M51 162h11l9 6v4H51z') +
  shape(SKIN, 'M35 18h8v12h-8z') +
  shape(CLOTHES_COLOR, 'M27 38q2-12 13-12t11 14l-3 50H28z') +
  limb(CLOTHES_COLOR, 8.5, 'M41 40l10 22 13 12') +
  limb(TOP_SHADE, 1, 'M37 42l9 22') +
  oval(SKIN, 67, 76, 4) +
  HEADS.side(40, 11);

/** Children have larger heads than adults, in proportion to their bodies. */
const child = (body: string, head: string) =>
  `<g transform="matrix(.66 0 0 .645 0 7)">${body}</g><g transform="matrix(.95 0 0 .95 0 0)">${head}</g>`;
/**
 * Compares nothing and just removes as many characters as `head` has. Pass the same head at the
 * same position as in the figure, or the markup is cut in the wrong place. The new head must sit
 * on the scaled body: 20.8 × .95 and 30 × .66 are both about 19.8. The body ends at 172 × .645 +
 * 7, about 118.
 */
const withoutHead = (figure: string, head: string) => figure.slice(0, figure.length - head.length);

/**
 * The windows run in the opposite direction to the outline of the car. Under SVG's default fill
 * rule they therefore stay open, and the glass drawn before shows through. Reversing either
 * direction would fill them.
 */
const carSide =
  limb(BODY_SHADE, 3, 'M4 118h442') +
  shape(GLASS, 'M112 62L150 14q4-6 14-6h112q12 0 20 7l50 47z') +
  shape(
    CAR_COLOR,
    'M4 112q-6-36 22-44l76-8 44-52q4-6 14-6h120q12 0 22 8l54 50 72 10q22 4 20 42zM122 60h90V14h-50q-6 0-10 5zM222 60h104l-44-40q-6-6-14-6h-46z',
  ) +
  limb(BODY_SHADE, 2, 'M217 14v98M228 74h16M122 74h16') +
  shape('#f3e3b0', 'M430 74l14 4v12h-16z') +
  shape('#b4473f', 'M6 80h10v16H4z') +
  [92, 352].map((x) => oval(TYRE, x, 114, 34) + oval('#aab3ba', x, 114, 19) + oval(TYRE, x, 114, 5)).join('');

/**
 * The body ends at 132 and covers the upper part of the tyres, which reach down to 148.
 */
const carEnd = (isFront: boolean) =>
  shape(TYRE, 'M14 110h30v38H14zM136 110h30v38h-30z') +
  shape(BODY_SHADE, 'M28 62L46 10q3-8 12-8h64q9 0 12 8l18 52z') +
  shape(GLASS, 'M38 60l15-44q2-5 8-5h58q6 0 8 5l15 44z') +
  shape(CAR_COLOR, 'M8 84q0-22 22-24h120q22 2 22 24v42q0 6-8 6H16q-8 0-8-6z') +
  (isFront
    ? shape('#f7ecc4', 'M16 78h30l-6 16H16zM164 78h-30l6 16h24z') + shape(TYRE, 'M56 82h68l-5 16H61z')
    : shape('#b4473f', 'M14 76h26v18H14zM166 76h-26v18h26z') + limb(BODY_SHADE, 2, 'M46 72h88M46 100h88')) +
  shape('#f4f4f1', 'M70 106h40v12H70z');

/** Repeats the figure behind itself, as a long exposure would show it. */
const blurred = (figure: string, distance: number) =>
  [0.14, 0.26, 0.38, 0.85]
    .map((opacity, index) => `<g opacity="${opacity}" transform="translate(${(index - 3) * distance} 0)">${figure}</g>`)
    .join('');
/**
 * Moves a blurred figure back into its image. The faintest copy lies three distances to the left,
 * so the shift and the extra width must both be three times the distance: 3 × 16 = 48 turns the
 * walking side view from 72 into 120 wide.
 */
const moved = (figure: string, distance: number) => `<g transform="translate(${distance} 0)">${figure}</g>`;

/**
 * Front and back must have the same size, because `figureSize` uses the front's size for both.
 * There is one side view, used for left and right.
 */
export const FIGURE_DRAWINGS: Readonly<Record<PersonMotionKey, Record<'front' | 'back' | 'side', FigureDrawing>>> = {
  standing: {
    front: { size: [60, 172], shapes: standing(true) },
    back: { size: [60, 172], shapes: standing(false) },
    side: { size: [36, 172], shapes: standingSide },
  },
  seated: {
    front: { size: [60, 130], shapes: seated(true) },
    back: { size: [60, 130], shapes: seated(false) },
    side: { size: [76, 130], shapes: seatedSide },
  },
  walking: {
    front: { size: [60, 172], shapes: walking(true) },
    back: { size: [60, 172], shapes: walking(false) },
    side: { size: [72, 172], shapes: walkingSide },
  },
  child: {
    front: { size: [40, 118], shapes: child(withoutHead(standing(true), HEADS.front(30, 11)), HEADS.front(20.8, 11)) },
    back: { size: [40, 118], shapes: child(withoutHead(standing(false), HEADS.back(30, 11)), HEADS.back(20.8, 11)) },
    side: { size: [26, 118], shapes: child(withoutHead(standingSide, HEADS.side(20, 11)), HEADS.side(14, 11)) },
  },
  motion: {
    front: { size: [84, 172], shapes: moved(blurred(walking(true), 8), 24) },
    back: { size: [84, 172], shapes: moved(blurred(walking(false), 8), 24) },
    side: { size: [120, 172], shapes: moved(blurred(walkingSide, 16), 48) },
  },
  car: {
    front: { size: [180, 148], shapes: carEnd(true) },
    back: { size: [180, 148], shapes: carEnd(false) },
    side: { size: [450, 148], shapes: carSide },
  },
  carMotion: {
    front: { size: [228, 148], shapes: moved(blurred(carEnd(true), 16), 48) },
    back: { size: [228, 148], shapes: moved(blurred(carEnd(false), 16), 48) },
    side: { size: [600, 148], shapes: moved(blurred(carSide, 50), 150) },
  },
};
