/** The content of a diagram as a tree, out of the lists of points and connections in which a file keeps it. */
import {
  attributeOf,
  childOf,
  childrenOf,
  textOf,
  type XmlElement,
  xmlOf,
} from '../../../../shared/office/xmlElements.ts';
import { wholeAttribute } from '../drawing/numbers.ts';

export interface SmartArtNode {
  id: string;
  /** One for each paragraph that is not empty. */
  texts: string[];
  /** The size that the file gives to the text. */
  sizePt?: number;
  /** The style by which the diagram's colors choose the node's. */
  styleLbl?: string;
  styleIdx: number;
  /** The node's own fill as XML. */
  ownFill?: string;
  /** An assistant stands beside its parent, not below it. */
  asst: boolean;
  /** How an organization chart hangs the children. */
  hierBranch?: string;
  children: SmartArtNode[];
}

/** Presentation points say how the content points look. */
interface PointLooks {
  styleLbl?: string;
  styleIdx?: number;
  hierBranch?: string;
}

const CONTENT = new Set([undefined, 'node', 'asst']);
/** A sound diagram has some dozens, and each becomes at least one shape. */
const MAX_NODES = 2000;
const MAX_DEPTH = 256;

/** The nodes directly below the root. Takes the outermost element of the data part. */
export function readDiagramNodes(data: XmlElement): SmartArtNode[] {
  const points = childrenOf(childOf(data, 'dgm:ptLst'), 'dgm:pt');
  const root = points.find((point) => attributeOf(point, 'type') === 'doc');
  if (!root) return [];
  const looks = readLooks(points);
  const content = new Map(
    points
      .filter((point) => CONTENT.has(attributeOf(point, 'type')))
      .map((point) => [attributeOf(point, 'modelId') ?? '', point]),
  );
  const childIds = readChildIds(data, content);
  const placed = new Set<string>();

  function growChildren(parentId: string, depth: number): SmartArtNode[] {
    if (depth > MAX_DEPTH) return [];
    const ids = (childIds.get(parentId) ?? []).filter((id) => !placed.has(id) && placed.size < MAX_NODES);
    // All children are claimed before the first of them grows its own, so that a cycle ends and nobody moves down.
    for (const id of ids) placed.add(id);
    return [...new Set(ids)].flatMap((id) => {
      const point = content.get(id);
      return point ? [{ ...readNode(point, id, looks.get(id)), children: growChildren(id, depth + 1) }] : [];
    });
  }
  return growChildren(attributeOf(root, 'modelId') ?? '', 0);
}

function readNode(point: XmlElement, id: string, looks: PointLooks = {}): SmartArtNode {
  const paragraphs = childrenOf(childOf(point, 'dgm:t'), 'a:p');
  const texts = paragraphs.map((paragraph) =>
    childrenOf(paragraph, 'a:r')
      .map((run) => textOf(childOf(run, 'a:t')))
      .join(''),
  );
  const size = wholeAttribute(childOf(paragraphs[0], 'a:r', 'a:rPr'), 'sz') ?? 0;
  const fill = childOf(point, 'dgm:spPr', 'a:solidFill');
  return {
    id,
    texts: texts.filter(Boolean),
    sizePt: size > 0 ? size / 100 : undefined,
    styleLbl: looks.styleLbl,
    styleIdx: looks.styleIdx ?? 0,
    ownFill: fill && xmlOf(fill),
    asst: attributeOf(point, 'type') === 'asst',
    hierBranch: looks.hierBranch,
    children: [],
  };
}

/** The first presentation point that says something wins. */
function readLooks(points: readonly XmlElement[]): ReadonlyMap<string, PointLooks> {
  const found = new Map<string, PointLooks>();
  for (const point of points) {
    if (attributeOf(point, 'type') !== 'pres') continue;
    const properties = childOf(point, 'dgm:prSet');
    const id = attributeOf(properties, 'presAssocID') ?? '';
    const looks = found.get(id) ?? {};
    const label = attributeOf(properties, 'presStyleLbl');
    if (!looks.styleLbl && label && /^node\d/.test(label)) {
      looks.styleLbl = label;
      looks.styleIdx = wholeAttribute(properties, 'presStyleIdx') ?? 0;
    }
    const branch = attributeOf(childOf(properties, 'dgm:presLayoutVars', 'dgm:hierBranch'), 'val');
    if (branch !== 'init') looks.hierBranch ??= branch;
    found.set(id, looks);
  }
  return found;
}

function readChildIds(data: XmlElement, content: ReadonlyMap<string, XmlElement>): ReadonlyMap<string, string[]> {
  const connections = childrenOf(childOf(data, 'dgm:cxnLst'), 'dgm:cxn').flatMap((connection) => {
    const type = attributeOf(connection, 'type') ?? 'parOf';
    const to = attributeOf(connection, 'destId') ?? '';
    if (type !== 'parOf' || !content.has(to)) return [];
    return [{ from: attributeOf(connection, 'srcId') ?? '', to, order: wholeAttribute(connection, 'srcOrd') ?? 0 }];
  });
  const byParent = Map.groupBy(connections, ({ from }) => from);
  return new Map(
    [...byParent].map(([from, children]) => [from, children.sort((a, b) => a.order - b.order).map(({ to }) => to)]),
  );
}

/** The lines of all descendants, each one level deeper than its parent's. */
export function flattenDescendantTexts({ children }: SmartArtNode, lvl = 1): { text: string; lvl: number }[] {
  return children.flatMap((child) => [
    ...child.texts.map((text) => ({ text, lvl })),
    ...flattenDescendantTexts(child, lvl + 1),
  ]);
}
