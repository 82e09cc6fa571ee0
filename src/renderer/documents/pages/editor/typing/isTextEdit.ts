import type { Node } from 'prosemirror-model';

/** Returns true if two versions of a page differ only in the text of one paragraph or cell. */
export function isTextEdit(before: Node, after: Node): boolean {
  const first = before.content.findDiffStart(after.content);
  const ends = before.content.findDiffEnd(after.content);
  if (first === null || !ends) return true;
  return [
    { doc: before, end: ends.a },
    { doc: after, end: ends.b },
  ].every(({ doc, end }) => {
    const $first = doc.resolve(first);
    return $first.parent.isTextblock && end >= $first.start() && end <= $first.end();
  });
}
