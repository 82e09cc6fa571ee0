/** Draws the result of an AI job. Runs in a worker thread, because drawing takes seconds of processor time. */
import { calculateUpscaleOptions } from '../../../../src/shared/ai/upscalePolicy.ts';
import { colorOf } from './colors.ts';
import { cutOut } from './cutOut.ts';
import { applyStyle, averageColor, coverSelection, crop, type EditRequest, repaint, repeatTexture } from './edits.ts';
import { erase } from './erase.ts';
import { fillTransparency } from './margins.ts';
import { makeModel } from './model.ts';
import {
  type DrawnFile,
  fromPicture,
  MAX_PIXELS,
  open,
  type Picture,
  readPicture,
  readSelection,
  resizeLayer,
  type Size,
  toFile,
} from './pictures.ts';
import { drawRoom } from './room.ts';
import { makeTexture } from './texture.ts';
import { makeVideo, type VideoTask } from './video.ts';

/**
 * Values may be fractional; the functions that use a rectangle round it first.
 */
export interface Rectangle extends Size {
  x: number;
  y: number;
}

/** The source was sent on a larger canvas. The result must be cropped to the rectangle. */
export interface Padding {
  /**
   * Gives the scale for cropRect. Only its ratio to the real picture counts, so the picture may
   * have been resized since.
   */
  canvasSize: Size;
  cropRect: Rectangle;
}

/** Thin strips were cut off the source before it was sent. The result must contain them again. */
export interface Cut {
  originalSize: Size;
  /**
   * Place of the sent source within the original, measured in pixels of originalSize.
   */
  sourceCropRect: Rectangle;
  /** The picture before the strips were cut off. */
  original: Uint8Array;
}

export type Assignment =
  | { kind: 'imagine'; prompt: string; size: Size; seed: number; references: Uint8Array[] }
  | {
      kind: 'edit';
      source: Uint8Array;
      padding: Padding | null;
      cut?: Cut | null;
      /**
       * An exact size is filled and the overflow cropped; a long edge keeps the proportions.
       */
      size: Size | { longEdge: number };
      /** Style for the whole picture; empty if only parts of it change. */
      style: string;
      styleReference: Uint8Array | null;
      changes: EditRequest[];
    }
  | {
      kind: 'cover';
      source: Uint8Array;
      size: Size | null;
      /** Position of the covered region in the result. */
      region: Rectangle;
      /** The new content of the region, or else a material to fill it with. */
      preview: Uint8Array | null;
      /**
       * Wins over the preview if both are given. If both are null, the job fails.
       */
      material: Uint8Array | null;
      mask: Uint8Array;
      /**
       * Describes the canvas of the preview, not of the source.
       */
      padding: Padding | null;
    }
  | { kind: 'cutOut'; source: Uint8Array }
  | { kind: 'erase'; source: Uint8Array; mask: Uint8Array; dilatePixels: number }
  | { kind: 'enlarge'; source: Uint8Array; optionId: string }
  | { kind: 'texture'; source: Uint8Array }
  | { kind: 'model'; source: Uint8Array }
  | ({ kind: 'video' } & VideoTask);

export interface Drawing {
  result: DrawnFile;
  /** Preview image for results that are not images, such as 3D models. */
  preview?: DrawnFile;
}

/** Larger pictures are edited at this size and enlarged afterwards. */
const WORKING_EDGE = 2048;

export async function draw(assignment: Assignment): Promise<Drawing> {
  switch (assignment.kind) {
    case 'imagine':
      return { result: await imagine(assignment) };
    case 'edit':
      return { result: await edit(assignment) };
    case 'cover':
      return { result: await cover(assignment) };
    case 'cutOut':
      return { result: await toFile(fromPicture(await cutOut(await readPicture(assignment.source)))) };
    case 'erase': {
      const picture = await readPicture(assignment.source);
      const selection = await readSelection(assignment.mask, picture);
      return { result: await toFile(fromPicture(await erase(picture, selection, assignment.dilatePixels))) };
    }
    case 'enlarge':
      return { result: await enlarge(assignment) };
    case 'texture':
      return {
        result: await toFile(fromPicture(await makeTexture(await readPicture(assignment.source))).removeAlpha()),
      };
    case 'model': {
      const { model, preview } = await makeModel(await readPicture(assignment.source, { longEdge: WORKING_EDGE }));
      return { result: model, preview: await toFile(fromPicture(preview)) };
    }
    case 'video':
      return { result: await makeVideo(assignment) };
  }
}

/**
 * Narrows the union to one kind, so that each helper sees just the fields of its own job.
 */
type Task<Kind extends Assignment['kind']> = Extract<Assignment, { kind: Kind }>;

/**
 * Each reference contributes one average color, in the order given; nothing else of it reaches the
 * drawing.
 */
async function imagine({ prompt, size, seed, references }: Task<'imagine'>): Promise<DrawnFile> {
  const palette = await Promise.all(references.map(async (reference) => colorOf(await averageColor(reference))));
  return toFile(open(Buffer.from(drawRoom({ prompt, ...size, seed, palette }))).removeAlpha());
}

/**
 * The order matters. The style comes before the changes, so that it does not tint newly painted
 * places, and each change works on the result of the one before. Padding goes before the strips
 * return, because the cut's rectangle describes the source without padding. Resizing is last, so
 * it applies to the whole picture.
 */
async function edit({
  source,
  padding,
  cut = null,
  size,
  style,
  styleReference,
  changes,
}: Task<'edit'>): Promise<DrawnFile> {
  let picture = await fillTransparency(await readPicture(source, { longEdge: WORKING_EDGE }));
  if (style) picture = await applyStyle(picture, style, styleReference && (await averageColor(styleReference)));
  for (const change of changes) picture = await repaint(picture, change);
  const whole = await uncut(await unpadded(picture, padding), cut);
  return toFile(resized(fromPicture(whole).removeAlpha(), size));
}

/**
 * Pastes new content into one region and leaves the pixels outside it as they were read. The
 * region must lie inside the picture after rounding, or the crop fails.
 */
async function cover(task: Task<'cover'>): Promise<DrawnFile> {
  const { region, padding } = task;
  const picture = await readPicture(task.source, task.size);
  const place = {
    left: Math.round(region.x),
    top: Math.round(region.y),
    width: Math.round(region.width),
    height: Math.round(region.height),
  };
  const under = await crop(picture, place);
  const selection = await readSelection(task.mask, under);
  // A material is tiled in boxes of the longer side divided by 2.4: a region of 1200 by 600 gets
  // tiles of up to 500 pixels. It takes on the light of the old content, whereas a preview is used
  // as it is.
  const shown = task.material
    ? await coverSelection(
        under,
        await repeatTexture(task.material, under, Math.max(under.width, under.height) / 2.4),
        selection,
      )
    : await previewOf(task.preview, padding, under);
  const soft = await resizeLayer(selection, under, 1);
  const pixels = new Uint8Array(shown.pixels);
  // The mask becomes the opacity of the patch: 0 keeps the old pixel, 255 shows the new one, and
  // values between mix both. This needs one mask value per pixel of the patch.
  soft.values.forEach((share, index) => {
    pixels[index * 4 + 3] = share;
  });
  const patch = await fromPicture({ ...under, pixels })
    .png()
    .toBuffer();
  return toFile(
    fromPicture(picture)
      .composite([{ input: patch, left: place.left, top: place.top }])
      .removeAlpha(),
  );
}

async function previewOf(preview: Uint8Array | null, padding: Padding | null, size: Size): Promise<Picture> {
  if (!preview) throw new Error('Neither a preview nor a material was given.');
  // Padding is removed before scaling, because the region corresponds to the preview without its
  // border.
  const bare = await unpadded(await readPicture(preview), padding);
  return readPicture(await fromPicture(bare).png().toBuffer(), size);
}

/**
 * Cuts the padding off, whatever size the picture has now. With a canvas of 1024 by 1024, a
 * rectangle at y 128 with height 768 and a picture of 2048 by 2048, the factor is 2, so the crop
 * starts at 256 and is 1536 high.
 */
async function unpadded(picture: Picture, padding: Padding | null): Promise<Picture> {
  if (!padding) return picture;
  const { canvasSize, cropRect } = padding;
  const [across, down] = [picture.width / canvasSize.width, picture.height / canvasSize.height];
  // Rounding could push the rectangle past the edge, which the crop would reject. Stopping one
  // pixel before the edge leaves room for a width and height of at least 1.
  const left = Math.min(picture.width - 1, Math.max(0, Math.round(cropRect.x * across)));
  const top = Math.min(picture.height - 1, Math.max(0, Math.round(cropRect.y * down)));
  const width = Math.min(picture.width - left, Math.max(1, Math.round(cropRect.width * across)));
  const height = Math.min(picture.height - top, Math.max(1, Math.round(cropRect.height * down)));
  return crop(picture, { left, top, width, height });
}

/**
 * Puts the edited picture back into the original, which is scaled to match it; the edited part
 * keeps its resolution. If a source 1000 wide came back 2048 wide, the factor is 2.048, and an
 * original 1020 wide becomes 2089.
 */
async function uncut(picture: Picture, cut: Cut | null): Promise<Picture> {
  if (!cut) return picture;
  const { originalSize, sourceCropRect, original } = cut;
  const [across, down] = [picture.width / sourceCropRect.width, picture.height / sourceCropRect.height];
  // The whole may not be smaller than the part, even after rounding, because the part could not be
  // composited onto it.
  const size = {
    width: Math.max(picture.width, Math.round(originalSize.width * across)),
    height: Math.max(picture.height, Math.round(originalSize.height * down)),
  };
  // Checked before the original is decoded at this size, so that an oversized result costs no
  // memory.
  if (size.width * size.height > MAX_PIXELS) throw new Error('The whole picture would be too large.');
  // Keeps the right and lower edges of the part inside the whole when rounding would move it a
  // pixel too far.
  const left = Math.min(size.width - picture.width, Math.round(sourceCropRect.x * across));
  const top = Math.min(size.height - picture.height, Math.round(sourceCropRect.y * down));
  // PNG loses nothing at any level; the low one just saves time on this temporary copy.
  const input = await fromPicture(picture).png({ compressionLevel: 1 }).toBuffer();
  const whole = fromPicture(await readPicture(original, size)).composite([{ input, left, top }]);
  const { data } = await whole.raw().toBuffer({ resolveWithObject: true });
  return { ...size, pixels: data };
}

function resized(drawing: ReturnType<typeof fromPicture>, size: Size | { longEdge: number }) {
  // The long edge is also reached by enlarging: 1600 by 900 with a long edge of 3200 becomes 3200
  // by 1800.
  return 'longEdge' in size
    ? drawing.resize(size.longEdge, size.longEdge, { fit: 'inside' })
    : drawing.resize(size.width, size.height, { fit: 'cover' });
}

/**
 * Uses the size after the photo's orientation is applied, so that width and height are not swapped
 * for rotated photos.
 */
async function enlarge({ source, optionId }: Task<'enlarge'>): Promise<DrawnFile> {
  const { autoOrient } = await open(source).metadata();
  const option = calculateUpscaleOptions(autoOrient).options.find(({ id }) => id === optionId);
  // An unknown option keeps the picture's own size; it is then only sharpened.
  const { width, height } = option?.output ?? autoOrient;
  const drawing = open(source).resize(width, height, { fit: 'fill', kernel: 'lanczos3' });
  // Sharpens flat areas less (m1) than edges (m2), so that noise in smooth surfaces stands out
  // less.
  return toFile(drawing.sharpen({ sigma: 1.1, m1: 0.6, m2: 2.2 }));
}
