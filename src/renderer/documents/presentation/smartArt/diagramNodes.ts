/** Builds the tree of a diagram's nodes from its lists of points and connections. */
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
  /** The non-empty paragraphs. */
  texts: string[];
  /** The font size, if the file sets one. */
  sizePt?: number;
  /** The style label that selects the node's color. */
  styleLbl?: string;
  styleIdx: number;
  /** The node's own fill as XML. */
  ownFill?: string;
  /** Whether the node is an assistant of its parent. */
  asst: boolean;
  /** The layout of the children in an organization chart. */
  hierBranch?: string;
  children: SmartArtNode[];
}

/** The style of a content point, defined by its presentation points. */
interface PointStyles {
  styleLbl?: string;
  styleIdx?: number;
  hierBranch?: string;
}

const CONTENT = new Set([undefined, 'node', 'asst']);
/** Real diagrams have a few dozen nodes. Each becomes at least one shape. */
const MAX_NODES = 2000;
const MAX_DEPTH = 256;

/** The nodes directly below the root. Takes the root element of the data part. */
export function readDiagramNodes(data: XmlElement): SmartArtNode[] {
  const points = childrenOf(childOf(data, 'dgm:ptLst'), 'dgm:pt');
  const root = points.find((point) => attributeOf(point, 'type') === 'doc');
  if (!root) return [];
  const looks = readStyles(points);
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
    // Marks all children before descending, which stops cycles and keeps a shared node at the highest level.
    for (const id of ids) placed.add(id);
    return [...new Set(ids)].flatMap((id) => {
      const point = content.get(id);
      return point ? [{ ...readNode(point, id, looks.get(id)), children: growChildren(id, depth + 1) }] : [];
    });
  }
  return growChildren(attributeOf(root, 'modelId') ?? '', 0);
}

function readNode(point: XmlElement, id: string, looks: PointStyles = {}): SmartArtNode {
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

/** If several presentation points set a value, the first one wins. */
function readStyles(points: readonly XmlElement[]): ReadonlyMap<string, PointStyles> {
  const found = new Map<string, PointStyles>();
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

/** Returns the texts of all descendants with their levels. */
export function flattenDescendantTexts({ children }: SmartArtNode, lvl = 1): { text: string; lvl: number }[] {
  return children.flatMap((child) => [
    ...child.texts.map((text) => ({ text, lvl })),
    ...flattenDescendantTexts(child, lvl + 1),
  ]);
}
