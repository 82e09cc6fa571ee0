import { describeStep, revertStep } from '../editing/steps.ts';
import type { BoardContent } from '../model.ts';

/**
 * Returns the content of the other side without the moves that can't be combined with `mine`. If each side has moved one of
 * two frames into the other one, merging both moves would leave neither frame inside the other.
 */
export function withoutOpposingMoves(
  theirs: BoardContent,
  { base, mine }: { base: BoardContent; mine: BoardContent },
): BoardContent {
  const opposing = findOpposingMoves(base, mine, theirs);
  if (opposing.size === 0) return theirs;
  const there = new Map(theirs.nodes.map((node) => [node.id, node]));
  const nodes = base.nodes.map((node) => {
    const moved = opposing.has(node.id) && there.get(node.id);
    if (!moved) return node;
    const { parentId: _, ...fields } = node;
    return { ...fields, position: moved.position, ...(moved.parentId && { parentId: moved.parentId }) };
  });
  return revertStep(theirs, describeStep(base, { ...base, nodes })).content;
}

function findOpposingMoves(base: BoardContent, mine: BoardContent, theirs: BoardContent): ReadonlySet<string> {
  const opposing = new Set<string>();
  const [before, own, other] = [base, mine, theirs].map(framesIn) as [Frames, Frames, Frames];
  const isMovedOnlyByThem = (id: string) =>
    [before, own].every((frames) => frames.has(id)) &&
    own.get(id) === before.get(id) &&
    other.get(id) !== before.get(id) &&
    !opposing.has(id);
  const frameOf = (id: string) =>
    (!own.has(id) && !before.has(id)) || isMovedOnlyByThem(id) ? other.get(id) : own.get(id);

  for (const { id } of mine.nodes) {
    for (let loop = loopAbove(id, frameOf); loop.length > 0; loop = loopAbove(id, frameOf)) {
      const moves = loop.filter(isMovedOnlyByThem);
      if (moves.length === 0) break;
      for (const move of moves) opposing.add(move);
    }
  }
  return opposing;
}

type Frames = ReadonlyMap<string, string | undefined>;

const framesIn = ({ nodes }: BoardContent): Frames => new Map(nodes.map(({ id, parentId }) => [id, parentId]));

/** Returns the frames above the node that contain each other, or an empty list if there are none. */
function loopAbove(id: string, frameOf: (id: string) => string | undefined): string[] {
  const path: string[] = [];
  let next: string | undefined = id;
  while (next && !path.includes(next)) {
    path.push(next);
    next = frameOf(next);
  }
  return next ? path.slice(path.indexOf(next)) : [];
}
