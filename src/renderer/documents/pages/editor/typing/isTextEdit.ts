import type { Node } from 'prosemirror-model';

/**
 * Returns whether two versions of a page differ only in the text of one paragraph or cell. Reading the whole page after every
 * letter would be slow.
 */
export function isTextEdit(before: Node, after: Node): boolean {
  const start = before.content.findDiffStart(after.content);
  const ends = before.content.findDiffEnd(after.content);
  if (start === null || !ends) return true;
  const isInText = (doc: Node, end: number) => {
    const $start = doc.resolve(start);
    return $start.parent.isTextblock && end >= $start.start() && end <= $start.end();
  };
  return isInText(before, ends.a) && isInText(after, ends.b);
}
