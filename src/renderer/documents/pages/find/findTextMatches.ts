/** Finds text in a page. A match never extends over several blocks or cells. */

const BLOCKS = '.bn-inline-content, td > p, th > p';
/** The texts of an estimate. Those that can be edited are in text fields. */
const ESTIMATE = ['h2, h3, dt, dd, th, td, p, section > span', '[data-field]'].map(
  (all) => `.page-estimate :is(${all})`,
);

/** A browser has no ranges for the content of a text field, so the whole field is a match. */
export type PageMatch = Range | HTMLInputElement | HTMLTextAreaElement;

export function findTextMatches(surface: Element, query: string): PageMatch[] {
  const wanted = comparable(query);
  if (!wanted) return [];
  return [...surface.querySelectorAll([BLOCKS, ...ESTIMATE].join())].flatMap((block): PageMatch[] => {
    if (block instanceof HTMLInputElement || block instanceof HTMLTextAreaElement)
      return comparable(block.value).includes(wanted) ? [block] : [];
    const places = placesIn(block);
    const text = places.map(({ letter }) => letter).join('');
    return startsOf(text, wanted).flatMap((start) => {
      const [first, last] = [places[start], places[start + wanted.length - 1]];
      if (!first || !last) return [];
      const range = document.createRange();
      range.setStart(first.node, first.offset);
      range.setEnd(last.node, last.offset + 1);
      return [range];
    });
  });
}

/** Pasted texts often have a non-breaking space between a number and its unit. */
function comparable(text: string): string {
  return text.replace(/\s/g, ' ').toLowerCase();
}

/** Returns the positions of the matches from left to right, without overlaps. */
export function startsOf(text: string, wanted: string): number[] {
  const starts: number[] = [];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) starts.push(at);
  return starts;
}

/** Converts letter by letter: some letters get longer in lowercase, which would shift the following positions. */
function placesIn(block: Element) {
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  const places: { node: Text; offset: number; letter: string }[] = [];
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    // This is only the initial text of the field, and the field itself is a match.
    if (node.parentElement instanceof HTMLTextAreaElement) continue;
    for (let offset = 0; offset < node.data.length; offset += 1) {
      const letter = node.data.charAt(offset);
      const small = comparable(letter);
      places.push({ node, offset, letter: small.length === 1 ? small : letter });
    }
  }
  return places;
}
