import { photoDateKey } from '../../../shared/board/nodes/boardPhotoDrop.ts';

/** Cameras write the dates near the start of the file. */
const SEARCHED_BYTES = 256 * 1024;
/** The date format of all image formats. It does not match GPS dates, which have no time. */
const CAMERA_DATE = /\b((?:19|20)\d\d):([01]\d):([0-3]\d) [0-2]\d:[0-5]\d:[0-5]\d/g;

/**
 * Returns the day on which a photo was taken. Editing adds later dates to the file, so the earliest one counts. Without
 * any, returns the day of the last change.
 */
export async function photoDateOf(file: File): Promise<string | null> {
  const text = new TextDecoder('latin1').decode(await file.slice(0, SEARCHED_BYTES).arrayBuffer());
  const dates = [...text.matchAll(CAMERA_DATE)].map(([, ...parts]) => parts.join('')).sort();
  return dates[0] ?? photoDateKey(file.lastModified);
}
