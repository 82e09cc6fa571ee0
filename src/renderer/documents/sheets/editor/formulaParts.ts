/**
 * Splits formulas without losing a character. The editor does this whenever it changes a formula, for example when rows
 * are inserted, cells are filled or a tab is renamed. Its own code loses spaces and quotes in texts, and everything after
 * an array such as {"a","b"}. While the user is typing, it loses everything after an unfinished part.
 */
import {
  IDefinedNamesService,
  type ISequenceNode,
  isReferenceStringWithEffectiveColumn,
  LexerTreeBuilder,
  sequenceNodeType,
} from '@univerjs/preset-sheets-core';
import type { Injector } from '@univerjs/presets';
import { movedFormula } from '../../../../shared/office/sheetFormulas.ts';

type FormulaPart = string | ISequenceNode;

const { ARRAY, FUNCTION, NUMBER, REFERENCE, STRING } = sequenceNodeType;

const TEXT = '"(?:[^"]|"")*"(?!")';
/** A name, which can contain that of a tab in quotes and the column of a table in brackets. */
const WORD = String.raw`(?:'(?:[^']|'')*'(?!')|\[(?:[^[\]]|\[[^[\]]*\])*\]|[^\s"'()[\]{}+\-*/^&=<>,;:%#@])+`;
const PART = new RegExp(
  [
    `(?<text>${TEXT})`,
    // A text without its end and an error such as #DIV/0! contain no references.
    String.raw`"[^]*|#[A-Z]+(?:/[A-Z\d]+)?[!?]?`,
    String.raw`(?<array>\{(?:${TEXT}|[^"{}])*\})`,
    String.raw`(?<number>(?:\d+(?:\.\d*)?|\.\d+)(?:E[+-]?\d+)?(?![\p{L}\d_.:!$]))`,
    `(?<word>${WORD})(?<end>:${WORD})?`,
    '[^]',
  ].join('|'),
  'giu',
);

export function keepFormulasWhole(injector: Injector): void {
  const lexer = injector.get(LexerTreeBuilder);
  const definedNames = injector.get(IDefinedNamesService);
  const names = () =>
    Object.values(definedNames.getAllDefinedNames()).flatMap((ofWorkbook) =>
      Object.values(ofWorkbook).map(({ name }) => name),
    );
  lexer.sequenceNodesBuilder = (formula) => {
    const parts = formulaParts(formula.replace(/^=/, ''));
    for (const [index, part] of parts.entries()) {
      // When a name is changed, the editor only finds it in formulas that write it with the same capital letters.
      if (typeof part !== 'string' && part.nodeType === FUNCTION && parts[index + 1] !== '(')
        part.token = names().find((name) => name.toLowerCase() === part.token.toLowerCase()) ?? part.token;
    }
    return parts.length > 0 ? parts : undefined;
  };
  // The calculation passes single characters, without the first one of two quotes in a text.
  lexer.getSequenceNode = (characters) => {
    const texts = characters.map(({ currentString, cur }, index) =>
      cur - (characters[index - 1]?.cur ?? -1) > 1 ? `"${currentString}` : currentString,
    );
    return formulaParts(texts.join(''));
  };
  lexer.moveFormulaRefOffset = (formula, columns, rows) => movedFormula(formula, rows, columns);
}

/** The formula is passed without its "=". */
export function formulaParts(formula: string): FormulaPart[] {
  const parts: FormulaPart[] = [];
  PART.lastIndex = 0;
  for (let match = PART.exec(formula); match; match = PART.exec(formula)) {
    const { text, array, number, word, end } = match.groups ?? {};
    // The colon of A1:INDEX(B:B,3) doesn't belong to a reference.
    const token = end && word && !isReferenceStringWithEffectiveColumn(word + end) ? word : match[0];
    PART.lastIndex = match.index + token.length;
    const add = (nodeType: sequenceNodeType) =>
      parts.push({ nodeType, token, startIndex: match.index, endIndex: PART.lastIndex - 1 });
    if (text) add(STRING);
    else if (array) add(ARRAY);
    else if (word)
      add(formula[PART.lastIndex] !== '(' && isReferenceStringWithEffectiveColumn(token) ? REFERENCE : FUNCTION);
    // The editor shortens a typed 1.10 to 1.1, and would then replace the wrong letters in the rest of the formula.
    else if (number && String(Number(number)) === number) add(NUMBER);
    else parts.push(token);
  }
  return parts;
}
