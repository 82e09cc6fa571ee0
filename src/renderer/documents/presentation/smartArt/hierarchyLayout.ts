/** Lays out an organization chart. Lengths are multiples of the box width until the chart is fitted into its frame. */
import { attributeOf, descendantsOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { decimalNumber } from '../drawing/numbers.ts';
import type { SmartArtNode } from './diagramNodes.ts';
import type { DiagramBox } from './diagramShapes.ts';

export interface HierarchyLayoutParams {
  boxAspect: number;
  /** The gap between the rows. */
  sp: number;
  /** The gap between neighboring subtrees. */
  sibSp: number;
  trunkOff: number;
  hangIndent: number;
  fontMax: number;
}

export interface HierarchyLayout {
  boxes: (DiagramBox & { node: SmartArtNode })[];
  /** Horizontal or vertical lines, with a height or width of 0. */
  lines: DiagramBox[];
  boxW: number;
}

/** A subtree. x is relative to the center of its root, y to the top of row 0. */
interface Subtree {
  /** The outer edges of each row. */
  extents: { left: number; right: number }[];
  boxes: { node: SmartArtNode; x: number; row: number }[];
  lines: { x1: number; y1: number; x2: number; y2: number }[];
}

type Branch = 'std' | 'hangL' | 'hangR';

const DEFAULTS: HierarchyLayoutParams = {
  boxAspect: 0.5,
  sp: 0.21,
  sibSp: 0.21,
  // The trunk must be outside of the hanging boxes, whose near edge is at `hangIndent` - 0.5.
  trunkOff: 0.1,
  hangIndent: 0.25,
  fontMax: 65,
};

const ROOT_NAMES = ['rootComposite', 'rootComposite1'];
const CONNECTOR_NAMES = ['rootConnector', 'rootConnector1'];

/** Reads the distances from the layout definition of the diagram. */
export function readHierarchyLayoutParams(layout: XmlElement | undefined): HierarchyLayoutParams {
  const constraints = descendantsOf(layout, 'dgm:constr');
  const value = (name: 'fact' | 'val', wanted: Readonly<Record<string, readonly string[]>>) => {
    const found = constraints.filter((constraint) =>
      Object.entries(wanted).every(([key, values]) => values.includes(attributeOf(constraint, key) ?? '')),
    );
    return found.map((constraint) => decimalNumber(attributeOf(constraint, name)) ?? 0).find((number) => number > 0);
  };
  const trunk = value('fact', { type: ['w'], for: ['ch'], forName: CONNECTOR_NAMES });
  return {
    boxAspect:
      value('fact', { type: ['h'], for: ['des'], forName: ROOT_NAMES, refForName: ROOT_NAMES }) ?? DEFAULTS.boxAspect,
    sibSp: value('fact', { type: ['sibSp'], refForName: ROOT_NAMES }) ?? DEFAULTS.sibSp,
    sp: value('fact', { type: ['sp'], for: ['des'], forName: ['hierRoot1'] }) ?? DEFAULTS.sp,
    trunkOff: trunk ? trunk / 2 : DEFAULTS.trunkOff,
    fontMax: value('val', { type: ['primFontSz'] }) ?? DEFAULTS.fontMax,
    hangIndent: DEFAULTS.hangIndent,
  };
}

/** Returns undefined if there are no nodes. */
export function layoutHierarchy(
  roots: readonly SmartArtNode[],
  params: HierarchyLayoutParams,
  width: number,
  height: number,
): HierarchyLayout | undefined {
  if (roots.length === 0) return undefined;
  const subtrees = roots.map((root) => layoutSubtree(root, 1, params));
  const whole: Subtree = { extents: [], boxes: [], lines: [] };
  for (const [index, x] of packSubtrees(subtrees, params.sibSp).entries()) {
    mergeSubtreeLayout(subtrees[index], { dx: x, rowOffset: 0, dy: 0 }, whole);
  }
  return fitIntoFrame(whole, params, { width, height });
}

function layoutSubtree(node: SmartArtNode, depth: number, params: HierarchyLayoutParams): Subtree {
  const { boxAspect, sp, sibSp, trunkOff, hangIndent } = params;
  const pitch = boxAspect + sp;
  const tree: Subtree = { extents: [{ left: -0.5, right: 0.5 }], boxes: [{ node, x: 0, row: 0 }], lines: [] };
  const assistants = node.children.filter(({ asst }) => asst);
  const children = node.children.filter(({ asst }) => !asst);
  const branch = chooseBranch(node, children, depth);
  const side = branch === 'hangL' ? -1 : 1;
  const trunk = branch === 'std' ? 0 : side * (trunkOff - 0.5);

  const assistantRows = placeAssistants(tree, assistants, { trunk, depth, params });
  const firstRow = 1 + assistantRows;
  if (children.length === 0) {
    if (assistants.length > 0) tree.lines.push({ x1: trunk, y1: boxAspect, x2: trunk, y2: pitch + boxAspect / 2 });
    return tree;
  }

  const subtrees = children.map((child) => layoutSubtree(child, depth + 1, params));
  if (branch === 'std') {
    const offsets = packSubtrees(subtrees, sibSp);
    const middle = ((offsets[0] ?? 0) + (offsets.at(-1) ?? 0)) / 2;
    const top = firstRow * pitch;
    const bus = top - sp / 2;
    tree.lines.push({ x1: 0, y1: boxAspect, x2: 0, y2: bus });
    for (const [index, subtree] of subtrees.entries()) {
      const x = (offsets[index] ?? 0) - middle;
      tree.lines.push({ x1: 0, y1: bus, x2: x, y2: bus }, { x1: x, y1: bus, x2: x, y2: top });
      mergeSubtreeLayout(subtree, { dx: x, rowOffset: firstRow, dy: top }, tree);
    }
    return tree;
  }

  let row = firstRow;
  let lastConnector = boxAspect;
  for (const subtree of subtrees) {
    lastConnector = row * pitch + boxAspect / 2;
    const nearEdge = side * hangIndent - side * 0.5;
    tree.lines.push({ x1: trunk, y1: lastConnector, x2: nearEdge, y2: lastConnector });
    mergeSubtreeLayout(subtree, { dx: side * hangIndent, rowOffset: row, dy: row * pitch }, tree);
    row += subtree.extents.length;
  }
  tree.lines.push({ x1: trunk, y1: boxAspect, x2: trunk, y2: lastConnector });
  return tree;
}

/**
 * Places assistants beside the trunk, below the node. They are on the left, but those with subordinates alternate
 * between both sides. Returns the number of rows.
 */
function placeAssistants(
  tree: Subtree,
  assistants: readonly SmartArtNode[],
  { trunk, depth, params }: { trunk: number; depth: number; params: HierarchyLayoutParams },
): number {
  const { boxAspect, sp, sibSp } = params;
  const pitch = boxAspect + sp;
  const middle = pitch + boxAspect / 2;
  const leadOthers = assistants.some(({ children }) => children.length > 0);
  const subtrees = assistants.map((assistant) => layoutSubtree(assistant, depth + 1, params));
  for (const side of [-1, 1]) {
    let edge = trunk + (side * sp) / 2;
    for (const [index, subtree] of subtrees.entries()) {
      if (side !== (leadOthers && index % 2 === 1 ? 1 : -1)) continue;
      const reach = subtreeReach(subtree);
      const x = side < 0 ? edge - reach.right : edge - reach.left;
      tree.lines.push({ x1: x - side * 0.5, y1: middle, x2: trunk, y2: middle });
      mergeSubtreeLayout(subtree, { dx: x, rowOffset: 1, dy: pitch }, tree);
      edge = side < 0 ? x + reach.left - sibSp : x + reach.right + sibSp;
    }
  }
  if (assistants.length > 0) widen(tree, 1, { left: trunk, right: trunk });
  return Math.max(0, ...subtrees.map(({ extents }) => extents.length));
}

function subtreeReach({ extents }: Subtree): { left: number; right: number } {
  return { left: Math.min(...extents.map(({ left }) => left)), right: Math.max(...extents.map(({ right }) => right)) };
}

/** Uses the branch style of the file. By default, leaf nodes hang below their parent, which keeps charts narrow. */
function chooseBranch({ hierBranch }: SmartArtNode, children: readonly SmartArtNode[], depth: number): Branch {
  if (hierBranch === 'l') return 'hangL';
  if (hierBranch === 'r') return 'hangR';
  if (hierBranch === 'std' || hierBranch === 'hang') return 'std';
  return depth > 1 && children.length > 0 && children.every((child) => child.children.length === 0) ? 'hangR' : 'std';
}

/** Returns the offsets from the first subtree, so that no row overlaps. */
function packSubtrees(subtrees: readonly Subtree[], gap: number): number[] {
  const reached: number[] = [];
  return subtrees.map(({ extents }, index) => {
    const needed = extents.flatMap(({ left }, row) => {
      const right = reached[row];
      return right === undefined ? [] : [right + gap - left];
    });
    const offset = index === 0 ? 0 : Math.max(...needed);
    for (const [row, { right }] of extents.entries()) {
      reached[row] = Math.max(reached[row] ?? Number.NEGATIVE_INFINITY, right + offset);
    }
    return offset;
  });
}

export function mergeSubtreeLayout(
  child: Subtree | undefined,
  { dx, rowOffset, dy }: { dx: number; rowOffset: number; dy: number },
  parent: Subtree,
): void {
  if (!child) return;
  for (const [row, { left, right }] of child.extents.entries()) {
    widen(parent, row + rowOffset, { left: left + dx, right: right + dx });
  }
  for (const { node, x, row } of child.boxes) parent.boxes.push({ node, x: x + dx, row: row + rowOffset });
  for (const { x1, y1, x2, y2 } of child.lines) {
    parent.lines.push({ x1: x1 + dx, y1: y1 + dy, x2: x2 + dx, y2: y2 + dy });
  }
}

function widen({ extents }: Subtree, row: number, { left, right }: { left: number; right: number }): void {
  const before = extents[row];
  extents[row] = before ? { left: Math.min(before.left, left), right: Math.max(before.right, right) } : { left, right };
}

function fitIntoFrame(
  { extents, boxes, lines }: Subtree,
  { boxAspect, sp }: HierarchyLayoutParams,
  frame: { width: number; height: number },
): HierarchyLayout | undefined {
  const ends = lines.flatMap(({ x1, x2 }) => [x1, x2]);
  const left = Math.min(...extents.map((extent) => extent.left), ...ends);
  const right = Math.max(...extents.map((extent) => extent.right), ...ends);
  const height = extents.length * boxAspect + (extents.length - 1) * sp;
  if (!(right > left && height > 0)) return undefined;
  const scale = Math.min(frame.width / (right - left), frame.height / height);
  const moveX = (frame.width - (right - left) * scale) / 2 - left * scale;
  const moveY = (frame.height - height * scale) / 2;
  return {
    boxes: boxes.map(({ node, x, row }) => ({
      node,
      x: (x - 0.5) * scale + moveX,
      y: row * (boxAspect + sp) * scale + moveY,
      cx: scale,
      cy: boxAspect * scale,
    })),
    lines: lines.map(({ x1, y1, x2, y2 }) => ({
      x: Math.min(x1, x2) * scale + moveX,
      y: Math.min(y1, y2) * scale + moveY,
      cx: Math.abs(x2 - x1) * scale,
      cy: Math.abs(y2 - y1) * scale,
    })),
    boxW: scale,
  };
}
