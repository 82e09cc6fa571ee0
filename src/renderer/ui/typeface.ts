/**
 * The program's typeface comes in about ninety files, each with some of its letters. The browser reads a file when one of
 * its letters is shown: reading them all at once would take a tenth of the start.
 */
const TYPEFACE = 'Pretendard Variable';

/** Resolves when a text can be shown. Without its file, the system's own typeface has to do. */
export async function loadLetters(text: string): Promise<void> {
  await document.fonts.load(`13px "${TYPEFACE}"`, text).catch(() => {});
}

let whole: Promise<unknown> | null = null;

/**
 * For screens that measure texts or draw them on a canvas: they would keep the widths and the pictures of another
 * typeface if a letter came later.
 */
export function loadWholeTypeface(): Promise<unknown> {
  const faces = [...document.fonts].filter(({ family }) => family.includes(TYPEFACE));
  whole ??= Promise.allSettled(faces.map((face) => face.load()));
  return whole;
}
