/** Draws the pictures of the catalog when they are first requested. The object store keeps them afterwards. */
import { assertOriginalUpload, assertThumbnailUpload } from '../../../src/shared/library/online/uploadPolicy.ts';
import type { Cloud, MissingObject } from '../../contract.ts';
import { createDrawingThread } from '../ai/drawing/drawingThread.ts';
import type { FurnitureLook } from '../ai/drawing/furniture3d/furnitureModel.ts';
import type { Drawing } from './catalog.ts';

export const MEDIA_PREFIX = 'online-library/';

/**
 * Also the limit up to which pictureOf uses the small thread.
 */
const THUMBNAIL_SIDE = 320;
const PICTURE_SIDE = 1200;
/** Rooms get smaller pictures, because they take much longer to draw. */
const ROOM_SIDE = 800;
/** Drawn rooms contain their prompt at the lower edge, which is cropped. */
const CAPTION_SHARE = 0.07;
/**
 * Captures place, id and extension. It accepts combinations such as a thumbnail ending in glb, so
 * a match alone doesn't prove that a key exists: `draw` still compares the whole key with the
 * stored address.
 */
const KEY = /^online-library\/(thumbs|files)\/([0-9a-f-]{36})\.(webp|jpg|glb)$/;
const TYPES = { webp: 'image/webp', jpg: 'image/jpeg', glb: 'model/gltf-binary' };

export function createCatalogMedia() {
  // Two threads, so that thumbnails don't have to wait for a large picture.
  const [small, large] = [createDrawingThread(), createDrawingThread()];

  async function pictureOf({ kind, ...drawing }: Drawing, side: number, format: 'webp' | 'jpeg'): Promise<Uint8Array> {
    const drawingThread = side > THUMBNAIL_SIDE ? large : small;
    if (kind === 'material') return drawingThread.ask('drawMaterial', drawing as never, side, format);
    if (kind === 'furniture') return drawingThread.ask('drawFurniture', drawing as never, side, format);
    return roomPicture(drawing as Extract<Drawing, { kind: 'room' }>, side, format);
  }

  async function roomPicture(
    { prompt, seed, isMirrored, isNear }: Omit<Extract<Drawing, { kind: 'room' }>, 'kind'>,
    side: number,
    format: 'webp' | 'jpeg',
  ): Promise<Uint8Array> {
    // For a side of 1200, the height is capped at 800, the width becomes 1200 and the drawing is
    // 856 high. For a thumbnail of 320, these are 320, 480 and 342.
    const height = Math.min(side, ROOM_SIDE);
    const width = Math.round(height * 1.5);
    const size = { width, height: Math.round(height * (1 + CAPTION_SHARE)) };
    const { result } = await large.ask('draw', { kind: 'imagine', prompt, size, seed, references: [] });
    const { default: sharp } = await import('sharp');
    // A near view cuts 16 percent from each edge: 1200 × 800 leaves 816 × 544, which isn't scaled
    // up again. The extracted height is measured from `height`, not from the taller drawing, so
    // the caption strip stays outside in both cases.
    const [left, top] = isNear ? [Math.round(width * 0.16), Math.round(height * 0.16)] : [0, 0];
    const picture = sharp(result.bytes)
      .extract({ left, top, width: width - 2 * left, height: height - 2 * top })
      .flop(isMirrored);
    return format === 'webp' ? picture.webp({ quality: 80 }).toBuffer() : picture.jpeg({ quality: 88 }).toBuffer();
  }

  async function modelOf({ kind, ...drawing }: Drawing): Promise<Uint8Array | null> {
    return kind === 'furniture' ? large.ask('makeFurnitureModel', drawing as never) : null;
  }

  return {
    modelOf,
    describeFurniture: (looks: readonly FurnitureLook[]) => small.ask('describeFurniture', looks),
    /** Returns null if no item has this key. */
    async draw({ database }: Pick<Cloud, 'database'>, key: string): Promise<MissingObject | null> {
      // A key that doesn't match leaves all three undefined. The id is then passed as null, which
      // equals no row in SQL, so the result is null.
      const [, place, id, extension] = KEY.exec(key) ?? [];
      // Column names can't be query parameters, so this one is chosen from two fixed words instead
      // of being copied from the key.
      const column = place === 'thumbs' ? 'thumbnail_url' : 'file_url';
      const [item] = await database.sql<{ drawing: Drawing | null }>(
        `select drawing from api.online_library_items where id = $1 and ${column} = $2`,
        [id ?? null, key],
      );
      if (!item?.drawing) return null;
      if (place === 'thumbs') {
        const bytes = await pictureOf(item.drawing, THUMBNAIL_SIDE, 'webp');
        return { bytes, contentType: assertThumbnailUpload(bytes, 'image/webp') };
      }
      const bytes =
        extension === 'glb' ? await modelOf(item.drawing) : await pictureOf(item.drawing, PICTURE_SIDE, 'jpeg');
      // Reached by a glb key of a material or a room, since only furniture has a model.
      if (!bytes) return null;
      const { mime } = assertOriginalUpload({
        buffer: bytes,
        fileName: key,
        fileMime: TYPES[extension as keyof typeof TYPES],
        fileType: extension === 'glb' ? '3d' : 'image',
      });
      return { bytes, contentType: mime };
    },
    close: () => Promise.all([small.close(), large.close()]).then(() => undefined),
  };
}
