/**
 * Creates CSS rules that hide the blocks of a long page, or the rows of a long table, if they are far outside the
 * window. The visible part does not move.
 */
const LONG_PAGE_BLOCKS = 200;
const LONG_TABLE_ROWS = 60;
/** The distance that stays rendered above and below the window, in window heights. */
const KEPT_SCREENS = 0.5;
const BLOCKS = '.bn-root .bn-editor > .bn-block-group';
const MERGED_CELL = ':is([colspan]:not([colspan="1"]), [rowspan]:not([rowspan="1"]))';

/** `writtenIn` is the element with the cursor. */
export function rulesForDistantBlocks(editor: HTMLElement, writtenIn: Element | null): string {
  const blocks = editor.querySelector(':scope > .bn-block-group');
  // An estimate moves the cursor into rows that it has just added, and hidden fields can't get the focus.
  const rows = writtenIn?.closest('[data-content-type="table"] tbody');
  return [...(blocks ? rulesForBlocks(blocks) : []), ...(rows ? rulesForRows(rows) : [])].join('\n');
}

function rulesForBlocks(group: Element): string[] {
  const far = group.childElementCount < LONG_PAGE_BLOCKS ? null : farChildren(group);
  if (!far) return [];
  return [hide(`${BLOCKS} >`, far), `${BLOCKS} { padding-block: ${far.above}px ${far.below}px !important }`];
}

function rulesForRows(rows: Element): string[] {
  const id = rows.closest('.bn-block-outer')?.getAttribute('data-id');
  const isSimple = rows.childElementCount >= LONG_TABLE_ROWS && !rows.querySelector(MERGED_CELL);
  const far = id && isSimple ? farChildren(rows) : null;
  if (!id || !far) return [];
  const table = `.bn-block-outer[data-id="${CSS.escape(id)}"] > .bn-block > * table`;
  // Fix the column widths, because the widest cell of a column may be in a hidden row.
  const widths = [...(rows.children[far.first]?.children ?? [])].map(
    (cell, column) =>
      `${table} tr:nth-child(${far.first + 1}) > :nth-child(${column + 1}) { min-width: ${getComputedStyle(cell).width} !important }`,
  );
  return [hide(`${table} tr`, far), `${table} { margin-block: ${far.above}px ${far.below}px !important }`, ...widths];
}

interface FarChildren {
  /** The first and the last child that stay rendered. */
  first: number;
  last: number;
  /** The total heights of the hidden children. */
  above: number;
  below: number;
}

function farChildren(parent: Element): FarChildren | null {
  const children = [...parent.children].filter((child) => child instanceof HTMLElement);
  const margin = innerHeight * KEPT_SCREENS;
  const first = children.findIndex((child) => child.getBoundingClientRect().bottom > -margin);
  const last = children.findLastIndex((child) => child.getBoundingClientRect().top < innerHeight + margin);
  const [start, end] = [children[0], children.at(-1)];
  const [top, bottom] = [children[first], children[last]];
  if (!start || !end || !top || !bottom || last < first) return null;
  const endOf = (child: HTMLElement) => child.offsetTop + child.offsetHeight;
  return { first, last, above: top.offsetTop - start.offsetTop, below: endOf(end) - endOf(bottom) };
}

function hide(parent: string, { first, last }: FarChildren): string {
  const child = parent.endsWith('>') ? `${parent} *` : parent;
  return `${child}:nth-child(-n + ${first}), ${child}:nth-child(n + ${last + 2}) { display: none !important }`;
}
