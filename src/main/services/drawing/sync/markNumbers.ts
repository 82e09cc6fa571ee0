/** Two people who add pins or callouts at once give them the same numbers. */
import { numberSizeOf } from '../../../../shared/drawing/reviewSummary.ts';
import { finiteNumberOf, type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

interface Versions {
  /** The last synchronized version of the page. */
  base: object;
  theirs: object;
  /** The highest number that the page has ever had. */
  highestNumber: number;
}

/** Gives new marks the next free numbers if the other person has used theirs, which colleagues may already refer to. */
export function withFreeMarkNumbers(merged: LooseRecord, { base, theirs, highestNumber }: Versions): LooseRecord {
  const others = objectsOf(theirs);
  const taken = new Set(others.flatMap((object) => numberOf(object) ?? []));
  const known = new Set([...objectsOf(base), ...others].map(({ id }) => id));
  let number = Math.max(highestNumber, ...objectsOf(merged).map((object) => numberOf(object) ?? 0));
  const objects = objectsOf(merged).map((object) => {
    const isTaken = !known.has(object.id) && taken.has(numberOf(object) ?? 0);
    if (!isTaken) return object;
    number += 1;
    return withNumber(object, number);
  });
  return { ...merged, overlayJson: { ...recordOf(merged.overlayJson), objects } };
}

/** The number is also one of the texts that the mark consists of. */
function withNumber(mark: LooseRecord, number: number): LooseRecord {
  const before = numberOf(mark) ?? 0;
  const objects = listOf(mark.objects).map(recordOf);
  const withDigits = (part: LooseRecord): LooseRecord => {
    const fontSize = finiteNumberOf(part.fontSize);
    const text = String(number);
    return { ...part, text, ...(fontSize && { fontSize: (fontSize * numberSizeOf(number)) / numberSizeOf(before) }) };
  };
  return {
    ...mark,
    sornReview: { ...recordOf(mark.sornReview), number },
    objects: objects.map((part) =>
      part.text === String(before) && part.sornRole !== 'callout-text' ? withDigits(part) : part,
    ),
  };
}

const objectsOf = (page: object) => listOf(recordOf(recordOf(page).overlayJson).objects).map(recordOf);

function numberOf({ sornReview }: LooseRecord): number | null {
  return finiteNumberOf(recordOf(sornReview).number);
}
