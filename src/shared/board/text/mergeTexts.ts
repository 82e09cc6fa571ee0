/** Merges changes of two people to the same text, which may contain HTML tags. */

export interface TextChange {
  /** The position in the old text. */
  start: number;
  end: number;
  text: string;
}

/** Never splits tags and entities. */
const LETTERS = /<[^>]*>|&#?\w+;|./gsu;
/** Doesn't split numbers either. If 2400 became 2450 and 2600, the merged text would be 2650, which nobody has entered. */
const LETTERS_AND_NUMBERS = /<[^>]*>|&#?\w+;|\d(?:[\d.,:/-]*\d)?|./gsu;
const WORDS = /<[^>]*>|&#?\w+;|[^\s<&]+|./gsu;
/** Longer changes are treated as a whole, because comparing them would block the window. */
const MOST_COMPARISONS = 1_000_000;
/** Spaces and tags are everywhere. If they counted as much as words, three common spaces would outweigh a common word. */
const SEPARATOR = /^(?:\s|<|&nbsp;)/;
const WORD_WEIGHT = 10;
/** Two people often type the same letter by chance, but not the same word. */
const SHORTEST_WORD = 3;
/** The browser puts a line break into an empty line, and removes it when the first letter is typed. */
const EMPTY_LINE = '<div><br></div>';
const EMPTY_BLOCK = '<div></div>';

/**
 * Keeps the words of both. If both wrote in the same place, their words follow one another. `earlier` is the text before the
 * last change of the own user: who continues to write there writes before the others, not after them.
 */
export function mergeTexts(base: string, mine: string, theirs: string, earlier = base): string {
  if (mine === base || mine === theirs) return theirs;
  if (theirs === base) return mine;
  if ([base, mine, theirs, earlier].join().includes(EMPTY_LINE)) {
    const withoutBreaks = (text: string) => text.replaceAll(EMPTY_LINE, EMPTY_BLOCK);
    const merged = mergeTexts(withoutBreaks(base), withoutBreaks(mine), withoutBreaks(theirs), withoutBreaks(earlier));
    return merged.replaceAll(EMPTY_BLOCK, EMPTY_LINE);
  }
  const merged: string[] = [];
  let at = 0;
  const owns = changesOf(base, mine, LETTERS_AND_NUMBERS);
  const others = changesOf(base, theirs, LETTERS_AND_NUMBERS);
  const changes = conflictsOf(insertedOutside(base, owns, others), insertedOutside(base, others, owns));
  for (const { start, end, own, other } of changes) {
    merged.push(base.slice(at, start));
    const before = base.slice(start, end);
    const [ownText, otherText] = [own, other].map((list) => list && applied(base, list, start, end));
    const isContinued = start === end && isEndOfInput(earlier, base, start);
    merged.push(isContinued ? joined(before, otherText, ownText) : joined(before, ownText, otherText));
    at = end;
  }
  return merged.join('') + base.slice(at);
}

export function changesOf(base: string, next: string, parts = LETTERS): TextChange[] {
  const [before, after] = [base.match(parts) ?? [], next.match(parts) ?? []];
  const shorter = Math.min(before.length, after.length);
  let first = 0;
  while (first < shorter && before[first] === after[first]) first += 1;
  let last = 0;
  while (last < shorter - first && before.at(-1 - last) === after.at(-1 - last)) last += 1;
  const wordsOf = (letters: readonly string[]) =>
    letters
      .slice(first, letters.length - last)
      .join('')
      .match(WORDS) ?? [];
  const words = changedParts(wordsOf(before), wordsOf(after), before.slice(0, first).join('').length);
  return words.flatMap((change) => changedLetters(base.slice(change.start, change.end), change, parts));
}

/** Several people may have typed around or inside the same word. A different word has few letters in common with it. */
function changedLetters(word: string, change: TextChange, parts: RegExp): TextChange[] {
  const letters = changedParts(word.match(parts) ?? [], change.text.match(parts) ?? [], change.start);
  const removed = letters.reduce((count, { start, end }) => count + end - start, 0);
  const added = letters.reduce((count, { text }) => count + text.length, 0);
  const kept = word.length - removed;
  return kept > 0 && kept >= Math.min(removed, added) ? letters : [change];
}

/** Finds the changed words or letters by their longest common subsequence. */
function changedParts(before: readonly string[], after: readonly string[], offset: number): TextChange[] {
  const [height, width] = [before.length + 1, after.length + 1];
  const isTooLong = height * width > MOST_COMPARISONS;
  const common = new Uint16Array(isTooLong ? 0 : height * width);
  const weights = before.map((part) => (SEPARATOR.test(part) ? 1 : WORD_WEIGHT));
  for (let row = isTooLong ? -1 : height - 2; row >= 0; row -= 1) {
    for (let column = width - 2; column >= 0; column -= 1) {
      const place = row * width + column;
      const longest = Math.max(common[place + width] ?? 0, common[place + 1] ?? 0);
      common[place] = before[row] === after[column] ? (common[place + width + 1] ?? 0) + (weights[row] ?? 0) : longest;
    }
  }
  const changes: TextChange[] = [];
  let [row, column, at] = [0, 0, offset];
  while (row < before.length || column < after.length) {
    const [word = '', next = ''] = [before[row], after[column]];
    const place = row * width + column;
    const isKept = word === next && !isTooLong;
    const isAdded = !isKept && next !== '' && (!word || (common[place + 1] ?? 0) >= (common[place + width] ?? 0));
    if (!isKept)
      addChange(changes, isAdded ? { start: at, end: at, text: next } : { start: at, end: at + word.length, text: '' });
    if (!isAdded) [row, at] = [row + 1, at + word.length];
    if (isKept || isAdded) column += 1;
  }
  return changes;
}

function addChange(changes: TextChange[], { start, end, text }: TextChange): void {
  const last = changes.at(-1);
  if (last?.end !== start) changes.push({ start, end, text });
  else Object.assign(last, { end, text: last.text + text });
}

/**
 * If "oak floor" becomes "oak and floor", either "and " or " and" was inserted. Chooses the one that is not inside a change
 * of the other person. Otherwise, undo would not remove " floor", because somebody has apparently edited it.
 */
function insertedOutside(base: string, changes: TextChange[], others: readonly TextChange[]): TextChange[] {
  return changes.map((change) => {
    const { start, end, text } = change;
    const around = start === end && others.find((other) => other.start < start && start < other.end);
    if (!around) return change;
    const letters = text.match(LETTERS) ?? [];
    const passed = base.slice(around.start, start);
    const kept = letters.slice(0, -(passed.match(LETTERS) ?? []).length).join('');
    return kept + passed === text ? { start: around.start, end: around.start, text: passed + kept } : change;
  });
}

interface Conflict {
  start: number;
  end: number;
  /** Null if this person changed nothing here. */
  own: TextChange[] | null;
  other: TextChange[] | null;
}

/** Groups the changes that overlap. */
function conflictsOf(own: readonly TextChange[], other: readonly TextChange[]): Conflict[] {
  const changes = [
    ...own.map((change) => ({ change, side: 'own' as const })),
    ...other.map((change) => ({ change, side: 'other' as const })),
  ].sort((a, b) => a.change.start - b.change.start || a.change.end - b.change.end);
  const conflicts: Conflict[] = [];
  for (const { change, side } of changes) {
    const { start, end } = change;
    let last = conflicts.at(-1);
    const isSamePlace = last?.start === start && last.end === end;
    if (!last || (start >= last.end && !isSamePlace)) {
      last = { start, end, own: null, other: null };
      conflicts.push(last);
    }
    last.end = Math.max(last.end, end);
    last[side] = [...(last[side] ?? []), change];
  }
  return conflicts;
}

function applied(base: string, changes: readonly TextChange[], start: number, end: number): string {
  let [text, at] = ['', start];
  for (const change of changes) {
    text += base.slice(at, change.start) + change.text;
    at = change.end;
  }
  return text + base.slice(at, end);
}

/** Returns whether the text that was inserted last ends at this place. */
function isEndOfInput(earlier: string, base: string, place: number): boolean {
  const grown = base.length - earlier.length;
  return grown > 0 && base.slice(0, place - grown) + base.slice(place) === earlier;
}

function joined(before: string, own: string | null | undefined, other: string | null | undefined): string {
  // If one person removed a text while the other was editing it, keep the edited text.
  if (!own || !other) return own || other || '';
  if (before && own === other) return own;
  // Two people have entered different numbers. Without the space, they would become a third one.
  if (own !== other && [own, other].every((text) => /^\d[\d.,]*$/.test(text))) return `${other} ${own}`;
  // Somebody else may have merged the two already.
  if (own.length >= SHORTEST_WORD && other.includes(own)) return other;
  if (other.length >= SHORTEST_WORD && own.includes(other)) return own;
  return before ? `${other} ${own}` : other + own;
}
