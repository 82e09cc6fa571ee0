/** Edits pictures according to a prompt, a style, a mask or a material. */
import sharp from 'sharp';
import type { FigureLook } from '../../../../src/shared/drawing/figures.ts';
import { colorOf, luminance, mix, type Rgb, rgbOf } from './colors.ts';
import { type DrawingTechnique, film, pencil, watercolor, whiteModel } from './drawingTechniques.ts';
import { addFigure } from './figures.ts';
import {
  fromPicture,
  isEmpty,
  type Layer,
  open,
  type Picture,
  readPicture,
  readSelection,
  resizeLayer,
  type Size,
} from './pictures.ts';
import { elementIn, readScene } from './scene.ts';
import { hashOf } from './seededRandom.ts';
import { materialSwatch } from './surfaces.ts';
import { findLook, findRoomPart, type Look, type Part } from './words.ts';

/** Color grading of a style: colors for shadows, midtones and highlights, plus contrast and saturation. */
interface Grade {
  tones: readonly [shadow: string, middle: string, light: string];
  contrast: number;
  colorfulness: number;
  /** How strongly the tones color the picture, from 0 to 1. */
  strength: number;
  /** Brightness factor; 1 keeps the brightness. */
  light: number;
}

/**
 * Drawing techniques by keyword. The first match wins, and they are checked before moods, because their descriptions
 * also contain mood words.
 */
const TECHNIQUES: readonly (readonly [RegExp, DrawingTechnique])[] = [
  [/\b(?:pencil|sketch|line drawing)\b|연필|스케치|드로잉/i, pencil],
  [/\bwatercolou?r\b|수채/i, watercolor],
  [/\b(?:white|card) (?:\w+ )?model\b|모형/i, whiteModel],
  [/\bfilm\b|필름/i, film],
];

const STYLES: readonly (readonly [RegExp, Grade])[] = [
  [/japandi|wabi|재팬디|\bzen\b/i, grade(['#3a3129', '#b39b7d', '#f4ecdf'], 0.94, 0.72, 0.42)],
  [/nordic|scandinav|북유럽|스칸디/i, grade(['#39434a', '#b8bcb7', '#fbfaf6'], 0.98, 0.66, 0.42)],
  [
    /industrial|\bloft\b|raw concrete|인더스트리얼|로프트|콘크리트/i,
    grade(['#1b1d20', '#85817a', '#ded9cf'], 1.16, 0.55, 0.4),
  ],
  [/overcast|흐린/i, grade(['#30363a', '#9aa3a6', '#eceeee'], 0.88, 0.72, 0.4, 0.97)],
  [/evening|sunset|golden|blue hour|노을|저녁/i, grade(['#141b30', '#9a6a48', '#ffce8a'], 1.14, 1, 0.46, 0.7)],
  [/\bnight\b|moody|야간|밤/i, grade(['#0c1226', '#5d5a78', '#ffd9a0'], 1.12, 0.95, 0.42, 0.52)],
  [/morning|sunlight|아침|햇살/i, grade(['#4a3a2c', '#dcb488', '#fff6df'], 1.02, 1.05, 0.46, 1.08)],
  [/walnut|월넛/i, grade(['#241710', '#8a5c3c', '#efe3d0'], 1.12, 0.95, 0.46, 0.88)],
  [/pale oak|\boak\b|오크/i, grade(['#4b3b2c', '#d2b48c', '#fbf5ea'], 0.98, 0.9, 0.44, 1.07)],
  [/luxur|classic|elegant|럭셔리|클래식|고급/i, grade(['#20160f', '#a67c46', '#fdf1d8'], 1.14, 1.06, 0.4)],
  [/mid.?century|retro|vintage|미드센추리|레트로|빈티지/i, grade(['#2c2018', '#b9763f', '#f6e3bf'], 1.06, 1.08, 0.44)],
  [/hanok|korean|한옥|한국/i, grade(['#2a1d14', '#a8794c', '#f5ead6'], 1.04, 0.9, 0.42)],
  [/magazine|매거진/i, grade(['#1f1e1d', '#b9b2a5', '#fffdf8'], 1.16, 1.08, 0.2, 1.05)],
  [/competition|공모전/i, grade(['#33383a', '#a8adae', '#f3f1ec'], 1.02, 0.42, 0.3, 1.06)],
  [/natural|organic|biophil|forest|내추럴|자연/i, grade(['#252b20', '#8f9668', '#f7f1de'], 1.02, 1.04, 0.38)],
  [/minimal|modern|white|미니멀|모던|화이트/i, grade(['#2f3133', '#b9b5af', '#fffefb'], 1.06, 0.74, 0.4)],
];

function grade(tones: Grade['tones'], contrast: number, colorfulness: number, strength: number, light = 1): Grade {
  return { tones, contrast, colorfulness, strength, light };
}

/** Applies the style in the text: either a drawing technique or a mood. */
export async function applyStyle(picture: Picture, words: string, reference: Rgb | null): Promise<Picture> {
  const technique = TECHNIQUES.find(([word]) => word.test(words))?.[1];
  if (technique) return technique(picture);
  const covered = /raw concrete|노출 콘크리트/i.test(words)
    ? await repaint(picture, { words: 'concrete wall', mask: null, reference: null })
    : picture;
  return restyle(covered, words, reference);
}

/** Applies the colors of the style. A style without a known keyword gets a look that depends on its text. */
function restyle(picture: Picture, words: string, reference: Rgb | null): Picture {
  const known = STYLES.find(([word]) => word.test(words))?.[1];
  const {
    tones,
    contrast,
    colorfulness,
    strength,
    light: brightness,
  } = known ?? STYLES[hashOf(words) % STYLES.length]?.[1] ?? grade(['#2f3133', '#b9b5af', '#fffefb'], 1, 1, 0.3);
  const accent = reference ? colorOf(reference) : findLook(words)?.color;
  const [shadow, middle, light] = [
    rgbOf(tones[0]),
    accent ? rgbOf(mix(tones[1], accent, 0.4)) : rgbOf(tones[1]),
    rgbOf(tones[2]),
  ];
  const pixels = new Uint8Array(picture.pixels);
  for (let at = 0; at < pixels.length; at += 4) {
    const plain = luminance([pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0]);
    const bright = Math.min(255, Math.max(0, ((plain - 124) * contrast + 127) * brightness));
    const share = bright / 255;
    const tone = [0, 1, 2].map((part) =>
      share < 0.5 ? blend(shadow[part], middle[part], share * 2) : blend(middle[part], light[part], share * 2 - 1),
    ) as unknown as Rgb;
    const toneBright = luminance([...tone]);
    for (let part = 0; part < 3; part += 1) {
      // Change only the tint, and keep the brightness of the picture.
      const own = ((pixels[at + part] ?? 0) - plain) * colorfulness * (1 - strength * 0.5);
      pixels[at + part] = Math.min(255, Math.max(0, bright + own + ((tone[part] ?? 0) - toneBright) * strength * 1.9));
    }
  }
  return { ...picture, pixels };
}

export interface EditRequest {
  words: string;
  mask: Uint8Array | null;
  /** Box around the selected object if there is no mask: top, left, bottom and right, in thousandths. */
  box?: readonly number[] | null;
  /** A person or vehicle to add at the marked place. */
  figure?: FigureLook | null;
  reference: Uint8Array | null;
}

/** Changes the material or color of the marked place, or of the surface that the text names. */
export async function repaint(picture: Picture, request: EditRequest): Promise<Picture> {
  const { words, mask, box, reference, figure } = request;
  const isMarked = Boolean(mask ?? box);
  const marked = mask ? await readSelection(mask, picture) : box ? await findInBox(picture, box) : null;
  const selection = isMarked ? marked : await findNamed(picture, findRoomPart(words));
  if (figure && marked && !isEmpty(marked)) return addFigure(picture, marked, figure, findLook(words)?.color);
  const look = findLook(words);
  // Nothing outside the marked place may change, even if no object was found there.
  if (isMarked && (!selection || isEmpty(selection))) return picture;
  if (!selection || isEmpty(selection)) return restyle(picture, words, reference && (await averageColor(reference)));
  // Without a color in the text, use one that visibly changes the marked place.
  const fallback: Look = { color: STYLES[hashOf(words) % STYLES.length]?.[1].tones[1] ?? '#a67c46', finish: 'paint' };
  const cover = reference ? await repeatTexture(reference, picture) : await materialCover(look ?? fallback, picture);
  return coverSelection(picture, cover, selection);
}

/** Covers the selected place with another picture, but keeps its light and shadows. */
export async function coverSelection(picture: Picture, cover: Picture, selection: Layer): Promise<Picture> {
  const edge = Math.max(picture.width, picture.height) / 900;
  const soft = (await resizeLayer(selection, picture, edge)).values;
  const pixels = new Uint8Array(picture.pixels);
  let [total, weight] = [0, 1];
  for (let index = 0, at = 0; index < soft.length; index += 1, at += 4) {
    const share = soft[index] ?? 0;
    if (share < 128) continue;
    total += luminance([pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0]);
    weight += 1;
  }
  const usual = Math.max(24, total / weight);
  for (let index = 0, at = 0; index < soft.length; index += 1, at += 4) {
    const share = (soft[index] ?? 0) / 255;
    if (share === 0) continue;
    const light = luminance([pixels[at] ?? 0, pixels[at + 1] ?? 0, pixels[at + 2] ?? 0]) / usual;
    const shading = Math.min(1.45, Math.max(0.3, 0.18 + 0.82 * light));
    for (let part = 0; part < 3; part += 1) {
      const painted = Math.min(255, (cover.pixels[at + part] ?? 0) * shading);
      pixels[at + part] = blend(pixels[at + part], painted, share);
    }
  }
  return { ...picture, pixels };
}

/** Scene surfaces that match each part of a room. */
const SURFACES: Record<Part, readonly string[]> = {
  wall: ['wall', 'facade'],
  floor: ['floor', 'road'],
  main: ['sofa', 'furniture'],
  rug: ['rug'],
  table: ['furniture'],
  curtain: ['window'],
};

async function findInBox(picture: Picture, box: readonly number[]): Promise<Layer | null> {
  const { elements } = await readScene(picture);
  return elementIn(elements, box)?.mask ?? null;
}

async function findNamed(picture: Picture, part: Part | null): Promise<Layer | null> {
  if (!part) return null;
  const { elements } = await readScene(picture);
  const found = elements.filter(({ surface }) => SURFACES[part].includes(surface));
  const [first] = found;
  if (!first) return null;
  const values = first.mask.values.map((_, index) => Math.max(...found.map(({ mask }) => mask.values[index] ?? 0)));
  return { ...first.mask, values };
}

export async function averageColor(bytes: Uint8Array): Promise<Rgb> {
  const { pixels } = await readPicture(await open(bytes).resize(1, 1, { fit: 'fill' }).png().toBuffer());
  return [pixels[0] ?? 0, pixels[1] ?? 0, pixels[2] ?? 0];
}

async function materialCover(look: Look, { width, height }: Size): Promise<Picture> {
  return readPicture(Buffer.from(materialSwatch(look, width, height)), { width, height });
}

/** Repeats the picture of a material over the whole area. */
export async function repeatTexture(
  material: Uint8Array,
  { width, height }: Size,
  tile = Math.max(width, height) / 3.2,
): Promise<Picture> {
  const one = await open(material)
    .resize(Math.round(tile), Math.round(tile), { fit: 'inside' })
    .removeAlpha()
    .png()
    .toBuffer();
  const { width: side = 1, height: upright = 1 } = await sharp(one).metadata();
  const covered = { width: Math.max(width, side), height: Math.max(height, upright) };
  const ground = sharp({ create: { ...covered, channels: 4, background: '#ffffff' } }).composite([
    { input: one, tile: true, gravity: 'northwest' },
  ]);
  return readPicture(
    await ground
      .png({ compressionLevel: 1 })
      .toBuffer()
      .then((bytes) =>
        sharp(bytes).extract({ left: 0, top: 0, width, height }).png({ compressionLevel: 1 }).toBuffer(),
      ),
  );
}

/** Returns the rectangle as a new picture. */
export async function crop(picture: Picture, area: Size & { left: number; top: number }): Promise<Picture> {
  const { data, info } = await fromPicture(picture).extract(area).raw().toBuffer({ resolveWithObject: true });
  return { pixels: data, width: info.width, height: info.height };
}

function blend(from = 0, to = 0, share = 0): number {
  return from + (to - from) * share;
}
