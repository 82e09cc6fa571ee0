/** Maps the ids of diagram layouts, such as "hList3" or "process4", to the functions that draw them. */

import { chevronRow, colProcess, columns, hierarchy, pictureList, procCards, ruleArrow, tableList } from './columns.ts';
import type { Diagram, DiagramLayout } from './diagram.ts';
import { blocks, cards, equation, flatGrid } from './grids.ts';
import { orgChart } from './orgChart.ts';
import { arrowRing, cycle, cycleMatrix, pyramid } from './rounds.ts';
import { arrowBands, boxList, chevronList, sideList, stacked, stepped, strips } from './rows.ts';

/** The first match wins. */
const FAMILIES: readonly (readonly [RegExp, DiagramLayout])[] = [
  [/^cycle4$/, cycleMatrix],
  [/^arrow5/, arrowRing],
  [/^hProcess3(#|$)/, ruleArrow],
  [/^hList[12]$/, columns],
  [/^hList3$/, tableList],
  [/^pList/, pictureList],
  [/^list/, boxList],
  [/^(vList5$|Bracket)/, sideList],
  [/^vProcess5$/, stepped],
  [/^v(List|Process)/, stacked],
  [/^bList/, cards],
  [/^process4(#|$)/, arrowBands],
  [/^(p|hP|bP)rocess/, procCards],
  [/^lProcess/, colProcess],
  [/^equation/, equation],
  [/^pyramid/, pyramid],
  [/^Picture/, strips],
  [/^chevron2$/, chevronList],
  [/^chevron/, chevronRow],
  [/^(cycle[127]|radial)/, cycle],
  [/orgchart/i, orgChart],
  [/^hierarchy/, hierarchy],
];

export function chooseDiagramLayout({ layoutId, nodes }: Diagram): DiagramLayout {
  const family = FAMILIES.find(([pattern]) => pattern.test(layoutId))?.[1];
  return family ?? (nodes.some(({ children }) => children.length > 0) ? blocks : flatGrid);
}
