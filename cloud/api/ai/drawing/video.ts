/** Creates a video from still pictures: a slow camera move over the start frame, which fades into the end frame. */
import { type DrawnFile, fromPicture, type Picture, readPicture, type Size } from './pictures.ts';

export interface VideoTask {
  start: Uint8Array;
  end: Uint8Array | null;
  seconds: number;
  /** Length of the shorter side in pixels. */
  resolution: number;
  /** Width divided by height; null for the ratio of the start frame. */
  aspect: number | null;
  prompt: string;
}

/**
 * Progress runs from 0 to 1. Zoom 1 shows the whole picture; across and down run from -1 (left,
 * top) to 1 (right, bottom) and have no effect at zoom 1.
 */
type Camera = (progress: number) => { zoom: number; across: number; down: number };

const FRAMES_A_SECOND = 15;
/** Frames are cut from an enlarged copy, so that the camera can move by less than a pixel. */
const DETAIL = 2;
const LONGEST_RATIO = 21 / 9;
const FADE_FROM = 0.45;

/** Camera moves by keywords in the prompt. Each starts or ends with the whole picture. */
const CAMERAS: readonly (readonly [words: RegExp, camera: Camera])[] = [
  [/pull|zoom out|dolly out|back away/i, (progress) => ({ zoom: 1.35 - 0.35 * progress, across: 0, down: 0 })],
  [/(pan|truck|track|slide)\w* (to the )?left/i, (progress) => ({ zoom: 1.25, across: 1 - 2 * progress, down: 0 })],
  [/\bpan|truck|track|slide|orbit/i, (progress) => ({ zoom: 1.25, across: 2 * progress - 1, down: 0 })],
  [/tilt|crane|pedestal|rise/i, (progress) => ({ zoom: 1.25, across: 0, down: 1 - 2 * progress })],
  [/static|locked|fixed/i, (progress) => ({ zoom: 1 + 0.03 * progress, across: 0, down: 0 })],
];
/**
 * Used if no keyword matches, and also for the end frame.
 */
const PUSH_IN: Camera = (progress) => ({ zoom: 1 + 0.3 * progress, across: 0, down: 0 });

export async function makeVideo(task: VideoTask): Promise<DrawnFile> {
  const { default: h264 } = await import('h264-mp4-encoder');
  const size = await sizeOf(task);
  // Both pictures get the same size, so that their shots can be blended byte by byte.
  const [start, end] = [await enlarged(task.start, size), task.end && (await enlarged(task.end, size))];
  const encoder = await h264.createH264MP4Encoder();
  try {
    // The settings, including width and height from size, have to be in place before initialize.
    Object.assign(encoder, size, { frameRate: FRAMES_A_SECOND, speed: 8, quantizationParameter: 28 });
    // One key frame per second keeps seeking fast.
    encoder.groupOfPictures = FRAMES_A_SECOND;
    encoder.initialize();
    // At least two frames, otherwise the division by count - 1 below would fail. Four seconds give
    // 60 frames.
    const count = Math.max(2, Math.round(task.seconds * FRAMES_A_SECOND));
    // The first match wins, so "pan left" has to be tested before the general "pan".
    const camera = CAMERAS.find(([words]) => words.test(task.prompt))?.[1] ?? PUSH_IN;
    for (let index = 0; index < count; index += 1) {
      const progress = index / (count - 1);
      const frame = await shot(start, size, camera(ease(progress)));
      // The share stays 0 until progress 0.45 and then rises evenly to 1; at 0.725 it is 0.5.
      const share = end ? Math.max(0, (progress - FADE_FROM) / (1 - FADE_FROM)) : 0;
      // The end frame gets the push-in backwards: it is enlarged when the fade starts and shown
      // whole in the last frame, where it covers the start frame completely.
      if (end && share > 0) fade(frame, await shot(end, size, PUSH_IN(1 - progress)), ease(share));
      encoder.addFrameRgba(frame);
    }
    encoder.finalize();
    // The bytes are copied before the encoder's file and memory are released.
    const bytes = encoder.FS.readFile(encoder.outputFilename).slice();
    encoder.FS.unlink(encoder.outputFilename);
    return { bytes, mime: 'video/mp4', extension: 'mp4', ...size };
  } finally {
    // Memory of WebAssembly isn't freed by garbage collection, so this must also run after an
    // error.
    encoder.delete();
  }
}

/** The encoder requires even side lengths. */
async function sizeOf({ start, resolution, aspect }: VideoTask): Promise<Size> {
  const { width, height } = await readPicture(start, { longEdge: 512 });
  // Extreme ratios are limited to the range from 9:21 to 21:9. A resolution of 720 with a ratio of
  // 16:9 gives 1280 x 720.
  const ratio = Math.min(LONGEST_RATIO, Math.max(1 / LONGEST_RATIO, aspect ?? width / height));
  const even = (side: number) => Math.round(side / 2) * 2;
  return ratio >= 1
    ? { width: even(resolution * ratio), height: even(resolution) }
    : { width: even(resolution), height: even(resolution / ratio) };
}

async function enlarged(picture: Uint8Array, { width, height }: Size): Promise<Picture> {
  const size = { width: width * DETAIL, height: height * DETAIL };
  const whole = await readPicture(picture);
  // Transparency is replaced by white, then an opaque alpha channel is added, because the encoder
  // takes four bytes per pixel.
  const { data } = await fromPicture(whole)
    .flatten({ background: '#fff' })
    .ensureAlpha()
    .resize(size.width, size.height, { fit: 'cover' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  return { pixels: data, ...size };
}

async function shot(picture: Picture, size: Size, { zoom, across, down }: ReturnType<Camera>): Promise<Buffer> {
  // Rounding down keeps the cutout inside the picture. For a width of 2560 and zoom 1.25 it is
  // 2048 wide, and left goes from 0 (across -1) over 256 (across 0) to 512 (across 1).
  const [width, height] = [Math.floor(picture.width / zoom), Math.floor(picture.height / zoom)];
  const left = Math.round(((picture.width - width) * (1 + across)) / 2);
  const top = Math.round(((picture.height - height) * (1 + down)) / 2);
  return fromPicture(picture)
    .extract({ left, top, width, height })
    .resize(size.width, size.height, { fit: 'fill', kernel: 'linear' })
    .raw()
    .toBuffer();
}

/**
 * Changes the frame in place. Both pictures must have the same size.
 */
function fade(frame: Uint8Array, other: Uint8Array, share: number): void {
  // Whole-number weights from 0 to 256 allow a shift instead of a division. With weight 128, 100
  // and 200 give 100 + (12800 >> 8) = 150; with 256 the result is exactly the other value.
  const weight = Math.round(share * 256);
  for (let at = 0; at < frame.length; at += 1) {
    const value = frame[at] ?? 0;
    frame[at] = value + ((((other[at] ?? 0) - value) * weight) >> 8);
  }
}

function ease(progress: number): number {
  // Starts and ends slowly: 0.25 becomes about 0.16, 0.5 stays 0.5, and 0 and 1 stay as they are.
  return progress * progress * (3 - 2 * progress);
}
