/** The characters of the symbol fonts in office files. Their codes mean other characters in other fonts. */

const GREEK = 'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ';
const SMALL_GREEK = 'αβχδεφγηιϕκλμνοπθρστυϖωξψζ';
const CIRCLED = '⓪①②③④⑤⑥⑦⑧⑨⑩⓿❶❷❸❹❺❻❼❽❾❿';

const FONTS: Readonly<Record<string, ReadonlyMap<number, string>>> = {
  symbol: charactersOf({
    32: ' !∀#∃%&∋()∗+,−./0123456789:;<=>?≅',
    65: `${GREEK}[∴]⊥_`,
    97: `${SMALL_GREEK}{|}∼`,
    160: '€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…',
    196: '⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓',
  }),
  wingdings: charactersOf({
    32: ' ',
    40: '☎',
    70: '☞',
    108: '●',
    110: '■□',
    113: '❑',
    117: '◆❖',
    128: CIRCLED,
    159: '•',
    161: '○',
    167: '▪☐',
    171: '★',
    216: '➢',
    223: '←→↑↓',
    251: '✗✓☒☑',
  }),
  'wingdings 2': charactersOf({ 32: ' ', 79: '✗✓☒☑☒☒', 105: CIRCLED, 151: '•●', 163: '☐' }),
  webdings: charactersOf({ 32: ' ', 97: '✓', 99: '□', 103: '■', 110: '●', 114: '✗' }),
};

/** Shown instead of symbols that other fonts don't have, because their place in a text can matter. */
const UNKNOWN = '□';

/** Returns the text with characters that every font has. Symbol fonts use the private characters from F000 on. */
export function withoutPrivateCharacters(text: string, font: string | undefined): string {
  return text.replace(/[\uf000-\uf0ff]/g, (character) => symbolCharacter(character.charCodeAt(0), font));
}

export function symbolCharacter(code: number, font = ''): string {
  const isSymbol = isPrivate(code) || (code < 256 && Object.hasOwn(FONTS, font.toLowerCase()));
  return isSymbol ? (findSymbol(code, font) ?? UNKNOWN) : String.fromCodePoint(code || 32);
}

/** Returns undefined if other fonts don't have the symbol. */
export function findSymbol(code: number, font: string): string | undefined {
  return isPrivate(code) || code < 256 ? FONTS[font.toLowerCase()]?.get(code % 256) : undefined;
}

const isPrivate = (code: number) => code >= 0xf000 && code <= 0xf0ff;

/** Takes texts of consecutive characters by the code of their first one. */
function charactersOf(texts: Readonly<Record<number, string>>): ReadonlyMap<number, string> {
  return new Map(
    Object.entries(texts).flatMap(([start, text]) =>
      [...text].map((character, index) => [Number(start) + index, character] as const),
    ),
  );
}
