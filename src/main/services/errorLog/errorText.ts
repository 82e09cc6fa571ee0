/** Prepares error texts for storing and sending: masks tokens and keys, and limits the length. */

const TOKEN = '[\\w.+/=-]';
const UNSERIALIZABLE = JSON.stringify('[unserializable context]');

/** Applied in this order, each to all matches. */
const MASKS: readonly [pattern: RegExp, mask: string][] = [
  [new RegExp(`Bearer\\s+${TOKEN}+`, 'gi'), 'Bearer ***'],
  // Matches keys inside JSON, also inside JSON that is itself a JSON string. The quotes are kept, so that the text can
  // still be parsed.
  [new RegExp(`apikey(\\\\*["']\\s*[=:]\\s*\\\\*["']?)${TOKEN}+`, 'gi'), 'apikey$1***'],
  [new RegExp(`apikey[=:]\\s*["']?${TOKEN}+`, 'gi'), 'apikey=***'],
  [new RegExp(`[?&]key=${TOKEN}+`, 'gi'), '?key=***'],
  [/sk-[a-z0-9][\w-]*/gi, 'sk-***'],
  [new RegExp(`eyJ${TOKEN}{10,}`, 'g'), 'eyJ***'],
];

/** Masks before truncating, so that a key at the limit is masked completely. */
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
