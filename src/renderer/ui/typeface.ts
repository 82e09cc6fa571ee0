/**
 * The program's font is split into about ninety files, each with some of its characters. The browser loads a file when
 * one of its characters is shown. Loading all of them at once would take a tenth of the startup time.
 */
import { pause } from '../../shared/async/pause.ts';

const TYPEFACE = 'Pretendard Variable';
/** Pages wait for the font, and must still open if one of its files doesn't arrive. */
const LOAD_LIMIT_MS = 10_000;

/** Resolves when the font files for the texts on the screen have loaded. */
export async function loadVisibleGlyphs(): Promise<void> {
  await Promise.race([document.fonts.ready, pause(LOAD_LIMIT_MS)]);
}

let whole: Promise<unknown> | null = null;

/**
 * For screens that measure text or draw it on a canvas. If a character arrived later, they would keep the widths and
 * images of the fallback font.
 */
export function loadWholeTypeface(): Promise<unknown> {
  const faces = [...document.fonts].filter(({ family }) => family.includes(TYPEFACE));
  whole ??= Promise.race([Promise.allSettled(faces.map((face) => face.load())), pause(LOAD_LIMIT_MS)]);
  return whole;
}
