/** Converts the pictures of presentations to files that slides can store. */
import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import { ALLOWED_SOURCE_MIMES } from '../../../../shared/drawing/sourcePictures.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import type { ImportedPicture, PictureTile } from '../../presentation/editable/overlayObjects.ts';
import { recolorPixels } from '../../presentation/editable/recolorPixels.ts';

/** Vector images have no size in pixels. They are drawn large enough for print. */
const VECTOR_SIDE = 2_000;
/** The largest side of a treated picture, in pixels. */
const LONGEST_SIDE = 4_096;
const QUALITY = 0.92;

type Bytes = Uint8Array<ArrayBuffer>;

/** Slides can only store PNG, JPEG and WebP, so other images are converted to PNG. */
export async function toStorableImage(bytes: Bytes): Promise<Uint8Array> {
  const kind = sniffImageKind(bytes);
  if (ALLOWED_SOURCE_MIMES.some((stored) => stored === kind)) return bytes;
  return encoded(await drawnImage(bytes), 'image/png');
}

/** Applies the crop, colors, tiles, outline and soft edges of a picture to its file, which then fills the whole box. */
export async function treatedImage(
  bytes: Bytes,
  { width, height, crop, treatment = {} }: ImportedPicture,
): Promise<Uint8Array> {
  const { fillRect, tile, outline, softEdge, ...colors } = treatment;
  const picture = await drawnImage(bytes, crop);
  if (Object.keys(colors).length > 0) {
    const pen = penOf(picture);
    const data = pen.getImageData(0, 0, picture.width, picture.height);
    recolorPixels(data.data, colors);
    pen.putImageData(data, 0, 0);
  }
  if (!fillRect && !tile && !outline && !softEdge) return encoded(picture, 'image/webp');
  const wanted = tile
    ? Math.max(1, 1 / Math.min(tile.scaleX, tile.scaleY))
    : Math.max(1, picture.width / width, picture.height / height);
  const density = Math.min(wanted, LONGEST_SIDE / Math.max(width, height));
  const surface = new OffscreenCanvas(Math.ceil(width * density), Math.ceil(height * density));
  const pen = penOf(surface);
  pen.scale(surface.width / width, surface.height / height);
  const area = new Path2D(outline);
  if (!outline) area.rect(0, 0, width, height);
  pen.save();
  pen.clip(area);
  if (tile) drawTiles(pen, picture, tile, { width, height });
  else {
    const { l, t, r, b } = fillRect ?? { l: 0, t: 0, r: 0, b: 0 };
    pen.drawImage(picture, l * width, t * height, (1 - l - r) * width, (1 - t - b) * height);
  }
  pen.restore();
  if (softEdge) fadeEdges(pen, area, softEdge, { width, height });
  return encoded(surface, 'image/webp');
}

interface Size {
  width: number;
  height: number;
}

function drawTiles(pen: OffscreenCanvasRenderingContext2D, picture: OffscreenCanvas, tile: PictureTile, box: Size) {
  const pattern = pen.createPattern(picture, 'repeat');
  if (!pattern) return;
  const [width, height] = [picture.width * tile.scaleX, picture.height * tile.scaleY];
  const start = (free: number, isStart: boolean, isEnd: boolean) => (isStart ? 0 : isEnd ? free : free / 2);
  const { align } = tile;
  const x = start(box.width - width, /l$/.test(align), /r$/.test(align) && align !== 'ctr') + tile.offsetX;
  const y = start(box.height - height, /^t/.test(align), /^b/.test(align)) + tile.offsetY;
  pattern.setTransform(new DOMMatrix([tile.scaleX, 0, 0, tile.scaleY, x, y]));
  pen.fillStyle = pattern;
  pen.fillRect(0, 0, box.width, box.height);
}

/** Keeps only what a smaller, blurred copy of the area covers. */
function fadeEdges(pen: OffscreenCanvasRenderingContext2D, area: Path2D, softEdge: number, { width, height }: Size) {
  const edge = Math.min(softEdge, width / 2, height / 2);
  const density = pen.getTransform().a;
  pen.globalCompositeOperation = 'destination-in';
  pen.filter = `blur(${(edge * density) / 2}px)`;
  pen.translate(edge, edge);
  pen.scale(1 - (2 * edge) / width, 1 - (2 * edge) / height);
  pen.fill(area);
}

/** Draws the part of the image that `crop` leaves, in its own size. */
async function drawnImage(bytes: Bytes, crop: ImportedPicture['crop'] = { l: 0, t: 0, r: 0, b: 0 }) {
  const kind = sniffImageKind(bytes);
  const address = URL.createObjectURL(new Blob([bytes], { type: kind ?? '' }));
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    const { naturalWidth, naturalHeight } = image;
    const scale = kind === 'image/svg+xml' ? VECTOR_SIDE / Math.max(naturalWidth, naturalHeight, 1) : 1;
    const [width, height] = [naturalWidth * scale, naturalHeight * scale];
    const side = (length: number) => Math.max(1, Math.round(length));
    const surface = new OffscreenCanvas(side(width * (1 - crop.l - crop.r)), side(height * (1 - crop.t - crop.b)));
    penOf(surface).drawImage(image, -crop.l * width, -crop.t * height, width, height);
    return surface;
  } finally {
    URL.revokeObjectURL(address);
  }
}

function penOf(surface: OffscreenCanvas): OffscreenCanvasRenderingContext2D {
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw codedError('drawing_canvas_export_context_unavailable');
  return pen;
}

async function encoded(surface: OffscreenCanvas, type: 'image/png' | 'image/webp'): Promise<Uint8Array> {
  return new Uint8Array(await (await surface.convertToBlob({ type, quality: QUALITY })).arrayBuffer());
}
