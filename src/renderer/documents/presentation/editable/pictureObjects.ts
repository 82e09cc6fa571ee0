import { DRAWING_IMAGE_TYPE } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import type { DrawingOverlayMediaEntry } from '../../../../shared/drawing/overlayMedia.ts';
import type { ImageFill, Sides } from '../model/appearance.ts';
import type { PictureElement, ShapeElement } from '../model/elements.ts';
import type { ImportedPicture, OverlayPath, OverlayShadow } from './overlayObjects.ts';
import { type PlacedBox, pointOnBox, rounded } from './placement.ts';
import { overlayShadow, parsePathCommands, shapeOutline, shapePaths } from './shapeObjects.ts';

type UnnamedPicture = Omit<ImportedPicture, 'id'>;

/** Returns the picture with the area behind it and its frame. */
export function pictureObjects(
  picture: PictureElement,
  box: PlacedBox,
  scale: number,
): (UnnamedPicture | Omit<OverlayPath, 'id'>)[] {
  const { mediaRef, srcRect, opacity, stroke, fill, shadow, ...look } = picture;
  const ground = shapePaths({ ...look, fill, shadow }, box, scale);
  const object = placedPicture(box, {
    mediaRef,
    opacity,
    crop: srcRect,
    outline: shapeOutline(look, box),
    // A filled area already casts the shadow.
    shadow: ground.length > 0 ? undefined : overlayShadow(shadow, scale),
  });
  return [...ground, object, ...shapePaths({ ...look, stroke }, box, scale)];
}

/** Returns the picture that fills a shape or, without `shape`, a page. */
export function pictureFillObject(
  fill: ImageFill,
  box: PlacedBox,
  scale: number,
  shape?: ShapeElement,
): UnnamedPicture {
  const { mediaRef, alpha, fillRect } = fill;
  const outline = shape && shapeOutline(shape, box);
  return placedPicture(box, {
    mediaRef,
    opacity: alpha,
    crop: fillRect && cropOfFill(fillRect),
    outline,
    shadow: overlayShadow(shape?.shadow, scale),
  });
}

/** The insets of a fill are fractions of the shape, those of a crop are fractions of the picture. */
function cropOfFill({ l, t, r, b }: Sides): Sides {
  const [width, height] = [1 - l - r, 1 - t - b];
  return { l: -l / width, t: -t / height, r: -r / width, b: -b / height };
}

interface PictureLook {
  mediaRef: string;
  opacity: number | undefined;
  shadow: OverlayShadow | undefined;
  crop?: Sides | undefined;
  /** SVG path data in page pixels. Undefined for a rectangle. */
  outline: string | undefined;
}

function placedPicture(
  box: PlacedBox,
  { mediaRef, opacity = 1, shadow, crop: insets, outline }: PictureLook,
): UnnamedPicture {
  const { x, y, w, h, angle, flipH, flipV } = coveredBox(box, insets);
  const crop = insets && mapSides(insets, (inset) => Math.max(0, inset));
  return {
    type: 'imported-picture',
    mediaRef,
    left: rounded(x + w / 2),
    top: rounded(y + h / 2),
    originX: 'center',
    originY: 'center',
    width: rounded(w),
    height: rounded(h),
    angle,
    flipX: flipH,
    flipY: flipV,
    opacity,
    ...(crop && { crop }),
    // A PDF would cut the shadow off at the mask.
    ...(outline ? { mask: maskOf(outline, { w, h }) } : shadow && { shadow }),
  };
}

/** With negative insets, the picture is smaller than its frame. */
function coveredBox(box: PlacedBox, insets: Sides | undefined): PlacedBox {
  if (!insets || Object.values(insets).every((inset) => inset >= 0)) return box;
  const { l, t, r, b } = mapSides(insets, (inset) => Math.max(0, -inset));
  const [w, h] = [box.w / (1 - insets.l - insets.r), box.h / (1 - insets.t - insets.b)];
  const center = pointOnBox(box, ((l - r) * w) / 2, ((t - b) * h) / 2);
  const size = { w: box.w - (l + r) * w, h: box.h - (t + b) * h };
  return { ...box, ...size, x: center.x - size.w / 2, y: center.y - size.h / 2 };
}

function mapSides({ l, t, r, b }: Sides, change: (inset: number) => number): Sides {
  return { l: change(l), t: change(t), r: change(r), b: change(b) };
}

function maskOf(outline: string, { w, h }: Pick<PlacedBox, 'w' | 'h'>): string {
  const fraction = (value: number) => Number(value.toFixed(5));
  return parsePathCommands(outline)
    .flatMap(({ op, points }) => [op, ...points.flatMap(({ x, y }) => [fraction(x / w), fraction(y / h)])])
    .join(' ');
}

/** Creates the stored object. Call it after adding the picture's file to the document. */
export function placePicture(
  { mediaRef: _, type: __, width, height, crop, shadow, mask, ...object }: ImportedPicture,
  media: Pick<DrawingOverlayMediaEntry, 'id' | 'width' | 'height'>,
) {
  const { l = 0, t = 0, r = 0, b = 0 } = crop ?? {};
  const shown = { width: Math.max(1, media.width * (1 - l - r)), height: Math.max(1, media.height * (1 - t - b)) };
  const [scaleX, scaleY] = [width / shown.width, height / shown.height];
  return {
    ...object,
    type: DRAWING_IMAGE_TYPE,
    sornRole: 'drawing-image' as const,
    sornDrawingMediaId: media.id,
    ...(mask && { sornImageMask: mask }),
    cropX: rounded(media.width * l),
    cropY: rounded(media.height * t),
    width: rounded(shown.width),
    height: rounded(shown.height),
    scaleX,
    scaleY,
    // The canvas scales a shadow with its object.
    ...(shadow && {
      shadow: {
        color: shadow.color,
        blur: rounded((2 * shadow.blur) / (scaleX + scaleY)),
        offsetX: rounded(shadow.offsetX / scaleX),
        offsetY: rounded(shadow.offsetY / scaleY),
      },
    }),
    visible: true,
    sornLocked: false,
  };
}
