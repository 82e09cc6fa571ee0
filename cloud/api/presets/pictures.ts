/**
 * Preview pictures of the presets: a drawn room or house, before and after the preset. They are drawn when first
 * requested.
 */
import type { Cloud } from '../../contract.ts';
import { createDrawingThread } from '../ai/drawing/drawingThread.ts';
import type { Preset } from './catalog.ts';

const SIZE = { width: 480, height: 320 };
/** Drawn pictures contain their prompt in this many pixels at the lower edge. */
const CAPTION = 40;
const SCENES = {
  interior: 'A living room with a grey sofa, an armchair, a lamp, a picture and a window',
  architecture: 'Exterior of a modern house with large windows and a garden',
  image: 'A chair',
};
/**
 * Stored pictures are looked up by folder and name alone. After a change to a prompt or scene, the
 * old picture is still found until the folder changes or the stored object is gone.
 */
const FOLDER = 'preset-library/drawn-1';

export interface PresetPictures {
  source: string | null;
  result: string;
}

const drawingThread = createDrawingThread();
/**
 * Holds promises, so simultaneous requests for a picture share one drawing.
 */
const drawing = new Map<string, Promise<string>>();

/** Returns data URLs, because pages can't load files from the store of the local cloud. */
export async function picturesOf(cloud: Cloud, { id, category, prompt }: Preset): Promise<PresetPictures> {
  if (category.type === 1) {
    return { source: null, result: await keep(cloud, id, () => imagine(prompt)) };
  }
  // Stored under the domain, so presets of the same domain start from one shared picture. It has
  // to be complete before the edit below can decode it.
  const source = await keep(cloud, category.domain, () => imagine(SCENES[category.domain]));
  const result = await keep(cloud, id, async () => {
    const edit = { kind: 'edit', source: bytesOf(source), padding: null, size: SIZE, style: prompt } as const;
    return (await drawingThread.ask('draw', { ...edit, styleReference: null, changes: [] })).result.bytes;
  });
  return { source, result };
}

async function imagine(prompt: string): Promise<Uint8Array> {
  // Draws 480 × 360, of which the lower 40 rows are cut off to leave 480 × 320.
  const size = { ...SIZE, height: SIZE.height + CAPTION };
  const drawn = await drawingThread.ask('draw', { kind: 'imagine', prompt, size, seed: 7, references: [] });
  const { default: sharp } = await import('sharp');
  return sharp(drawn.result.bytes)
    .extract({ left: 0, top: 0, ...SIZE })
    .png()
    .toBuffer();
}

/**
 * Looks in memory, then in the store, and calls `draw` only if neither has the picture.
 */
function keep(cloud: Cloud, name: string, draw: () => Promise<Uint8Array>): Promise<string> {
  const key = `${FOLDER}/${name}.webp`;
  const kept =
    drawing.get(key) ??
    (async () => {
      const stored = await cloud.objects.read(cloud.buckets.assets, key);
      if (stored) return addressOf(stored);
      const { default: sharp } = await import('sharp');
      const small = await sharp(await draw())
        .webp({ quality: 76 })
        .toBuffer();
      await cloud.objects.write(cloud.buckets.assets, key, small, 'image/webp');
      return addressOf(small);
    })();
  // Runs before the promise settles, so a second caller finds it.
  drawing.set(key, kept);
  // A failure is forgotten, so the next request tries again. The caller still gets the rejection
  // through `kept`.
  kept.catch(() => drawing.delete(key));
  return kept;
}

function addressOf(bytes: Uint8Array): string {
  return `data:image/webp;base64,${Buffer.from(bytes).toString('base64')}`;
}

function bytesOf(address: string): Uint8Array {
  return Buffer.from(address.slice(address.indexOf(',') + 1), 'base64');
}

export const closeDrawingThread = () => drawingThread.close();
