/** Creates CSS rules for the paragraph spacing and table formats that are stored in the props of the blocks. */

import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { CELL_BORDERS_PROP, type CellGrid, parseBorderGrid } from '../../../../../shared/pages/pageCellBorders.ts';
import { darkCellFill } from '../../../../../shared/pages/pageCellFills.ts';
import {
  cellFormatStyleText,
  PAGE_CELL_FORMAT_PROP,
  parseCellFormats,
} from '../../../../../shared/pages/pageCellFormats.ts';
import { PAGE_ROW_HEIGHTS_PROP, parseRowHeights } from '../../../../../shared/pages/pageRowHeights.ts';
import { PAGE_SPACING_PROP, pageSpacingStyleText } from '../../../../../shared/pages/pageSpacingContract.ts';
import { PAGE_TABLE_ZOOM_PROP, pageTableZoomOf } from '../../../../../shared/pages/pageTableZoom.ts';
import { listOf, recordOf } from '../../../../../shared/records/looseValues.ts';
import { cellBorderStyleText } from './cellGrids.ts';

/**
 * Caches the rules of each block. This runs after every letter, and the editor reuses the objects of unchanged blocks.
 */
const known = { editor: new WeakMap<PageBlock, string>(), paper: new WeakMap<PageBlock, string>() };

export function layoutStylesOf(blocks: readonly PageBlock[], isEditor: boolean): string {
  const cache = isEditor ? known.editor : known.paper;
  let styles = '';
  for (const block of blocks) {
    let rules = cache.get(block);
    if (rules === undefined) {
      rules = rulesOf(block, isEditor).join('\n');
      cache.set(block, rules);
    }
    if (rules) styles += `${rules}\n`;
  }
  return styles;
}

function rulesOf(block: PageBlock, isEditor: boolean): string[] {
  const props = recordOf(block.props);
  const own = `.bn-block-outer[data-id="${CSS.escape(block.id ?? '')}"]`;
  const content = `${own} > .bn-block > :is(.bn-block-content, .bn-toggle-frame)`;
  const rule = (selector: string, style: string) => (style ? [`${selector} { ${style} }`] : []);
  // Equal cells below each other share a rule. With a rule for each cell, long tables would take minutes to print.
  const cells = (grid: CellGrid, styleOf: (entry: string | null) => string) =>
    grid.flatMap((entries, row) =>
      entries.flatMap((entry, cell) => {
        if (row > 0 && grid[row - 1]?.[cell] === entry) return [];
        const end = grid.findIndex((others, index) => index > row && others[cell] !== entry);
        const rows = `tr:nth-child(n + ${row + 1}):nth-child(-n + ${end < 0 ? grid.length : end})`;
        return rule(`${content} ${rows} > :nth-child(${cell + 1})`, styleOf(entry));
      }),
    );
  const zoom = pageTableZoomOf(props[PAGE_TABLE_ZOOM_PROP]);
  return [
    ...(zoom === 1 ? [] : rule(`${content} table`, `zoom: ${zoom}`)),
    ...rule(content, pageSpacingStyleText(props[PAGE_SPACING_PROP])),
    ...parseRowHeights(props[PAGE_ROW_HEIGHTS_PROP]).flatMap((height, row) =>
      height === null ? [] : rule(`${content} tr:nth-child(${row + 1})`, `height: ${height}px`),
    ),
    ...darkFillsOf(block).map(
      (fill) => `${content} [data-background-color="${fill}" i] { background: ${fill}; color: #fff }`,
    ),
    ...cells(parseCellFormats(props[PAGE_CELL_FORMAT_PROP]), cellFormatStyleText),
    ...cells(parseBorderGrid(props[CELL_BORDERS_PROP]), (entry) => cellBorderStyleText(entry, isEditor)),
    ...(block.children ?? []).flatMap((child) => rulesOf(child, isEditor)),
  ];
}

function darkFillsOf({ type, content }: PageBlock): string[] {
  if (type !== 'table') return [];
  const cells = listOf(recordOf(content).rows).flatMap((row) => listOf(recordOf(row).cells));
  const fills = cells.map((cell) => darkCellFill(recordOf(recordOf(cell).props).backgroundColor));
  return [...new Set(fills.filter((fill) => fill !== null))];
}
