/**
 * Decodes the Korean encoding of Windows (CP949). Node's "euc-kr" decoder only knows the 2350 most common syllables, and
 * replaces the others, for example 샾, with wrong characters.
 */
export function decodeKoreanText(bytes: Uint8Array): string {
  const decoder = new TextDecoder('euc-kr');
  const rareCharacters = createRareCharacters(decoder);
  let text = '';
  /** The start of the part that has not been decoded yet. */
  let start = 0;
  for (let at = 0; at < bytes.length; at += 1) {
    const [lead = 0, trail = 0] = [bytes[at], bytes[at + 1]];
    if (lead < 0x81) continue;
    const character = rareCharacters.get(lead * 256 + trail);
    if (character) {
      text += decoder.decode(bytes.subarray(start, at)) + character;
      start = at + 2;
    }
    if (character || trail >= 0xa1) at += 1;
  }
  return text + decoder.decode(bytes.subarray(start));
}

/** The syllables that are not in the common table use the remaining codes, in the order of Unicode. */
function createRareCharacters(decoder: TextDecoder): ReadonlyMap<number, string> {
  const codes = Array.from({ length: 25 * 94 }, (_, index) => [0xb0 + Math.floor(index / 94), 0xa1 + (index % 94)]);
  const common = new Set(decoder.decode(Uint8Array.from(codes.flat())));
  const characters = new Map([
    [0xa2e6, '€'],
    [0xa2e7, '®'],
  ]);
  let code = 0x8141;
  for (let unit = 0xac00; unit <= 0xd7a3; unit += 1) {
    const syllable = String.fromCharCode(unit);
    if (common.has(syllable)) continue;
    characters.set(code, syllable);
    code = codeAfter(code);
  }
  return characters;
}

/** The second byte is a letter or above 0x80. From 0xa1 on, the common table uses the upper ones. */
function codeAfter(code: number): number {
  const [lead, trail] = [code >> 8, code & 0xff];
  if (trail === 0x5a || trail === 0x7a) return code + 7;
  return trail === (lead < 0xa1 ? 0xfe : 0xa0) ? (lead + 1) * 256 + 0x41 : code + 1;
}
