/**
 * The names under which files are saved. They stay as the user typed them, except for forbidden characters and for Hangul
 * from a Mac, whose decomposed syllables other systems show as single letters.
 */

/** Control characters, characters that change the text direction, and characters that some file systems don't allow. */
const FORBIDDEN = '\\0-\\x1f\\x7f-\\x9f\\u202a-\\u202e\\u2066-\\u2069<>:"/\\\\|?*';
const ONE_FORBIDDEN = new RegExp(`[${FORBIDDEN}]`);
const SPACES_AND_FORBIDDEN = new RegExp(`[\\s${FORBIDDEN}]+`, 'g');

export function hasForbiddenCharacters(fileName: string): boolean {
  return ONE_FORBIDDEN.test(fileName);
}

/**
 * Replaces forbidden characters with spaces: "Sofa 1/2" would otherwise be saved in a folder "Sofa 1". Leading dots would
 * hide the file. The result can be empty.
 */
export function cleanFileName(name: string): string {
  return name
    .normalize('NFC')
    .replace(SPACES_AND_FORBIDDEN, ' ')
    .replace(/^[. ]+/, '')
    .replace(/ (?=\.[^. ]+$)/, '')
    .trimEnd();
}

/** File systems allow 255 bytes. The rest is for the extension and a number like " (2)". */
const MAX_STEM_BYTES = 230;

/** Like `cleanFileName`, but for a name without extension, which is truncated if it is too long for a file. */
export function cleanFileStem(stem: string): string {
  return truncateToBytes(cleanFileName(stem), MAX_STEM_BYTES).trimEnd();
}

/** Limits the bytes, not the characters, because that is what file systems count: a Korean letter has three. */
export function truncateToBytes(text: string, maxBytes: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read);
}

/** Returns "House Kim - Estimate". The name of the project is not repeated if the title already contains it. */
export function withProjectName(projectName: string, title: string): string {
  const project = projectName.trim();
  if (!title.trim()) return project;
  // Only Latin letters and digits continue a word, because Korean particles follow a name without a space.
  const named = new RegExp(`(?<![\\p{L}\\p{N}])${RegExp.escape(project)}(?![\\p{Script=Latin}\\p{N}])`, 'iu');
  return project && !named.test(title) ? `${project} - ${title}` : title;
}
