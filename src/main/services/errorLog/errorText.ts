/** What an error may say once it is kept or sent: no tokens, no keys, and not at any length. */

const TOKEN = '[\\w.+/=-]';
const UNSERIALIZABLE = JSON.stringify('[unserializable context]');

/** In order; each applies to every match. */
const MASKS: readonly [pattern: RegExp, mask: string][] = [
  [new RegExp(`Bearer\\s+${TOKEN}+`, 'gi'), 'Bearer ***'],
  // As JSON writes it, also inside another JSON text: the quotes stay, so that the text can still be read back.
  [new RegExp(`apikey(\\\\*["']\\s*[=:]\\s*\\\\*["']?)${TOKEN}+`, 'gi'), 'apikey$1***'],
  [new RegExp(`apikey[=:]\\s*["']?${TOKEN}+`, 'gi'), 'apikey=***'],
  [new RegExp(`[?&]key=${TOKEN}+`, 'gi'), '?key=***'],
  [/sk-[a-z0-9][\w-]*/gi, 'sk-***'],
  [new RegExp(`eyJ${TOKEN}{10,}`, 'g'), 'eyJ***'],
];

/** Masked first, so that a key across the limit is masked whole. */
export function storedText(text: string, limit: number): string {
  const masked = MASKS.reduce((result, [pattern, mask]) => result.replace(pattern, mask), text);
  return masked.length > limit ? `${masked.slice(0, limit)}...[truncated]` : masked;
}

export function contextText(context: unknown): string {
  try {
    return JSON.stringify(context) ?? UNSERIALIZABLE;
  } catch {
    return UNSERIALIZABLE;
  }
}
