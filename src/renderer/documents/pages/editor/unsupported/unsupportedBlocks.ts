/**
 * Keeps what a newer version of the program has stored and the editor doesn't know. Blocks that it can't show are
 * replaced with placeholders, because it would throw an error for the whole page. Unknown props are remembered.
 */
import { BlockNoteEditor, blockToNode } from '@blocknote/core';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { PAGE_ADDRESS_PROPS } from '../../../../../shared/pages/pageContentSanitizer.ts';
import { isRecord, type LooseRecord, listOf, parsedJson, recordOf } from '../../../../../shared/records/looseValues.ts';
import { MAX_HEADING_LEVEL, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { UNSUPPORTED_BLOCK_TYPE } from './UnsupportedBlock.tsx';

/** As many as an Excel sheet has, because users paste from there. */
const MAX_TABLE_COLUMNS = 16_384;

/** The unknown props of blocks by the ids of the blocks. Those of deleted blocks stay, because the user can undo that. */
export type UnknownProps = Map<string | undefined, { type: string; props: LooseRecord }>;

const SCHEMAS: Readonly<Record<string, { content: string; propSchema: object }>> = pageSchema.blockSchema;

export function toEditorBlocks(blocks: readonly PageBlock[]): PagePartialBlock[] {
  return blocks.filter(isRecord).map((block) => {
    const { id, children, ...stored } = block;
    const shown = canShow(block)
      ? withKnownLevel(block)
      : { id, type: UNSUPPORTED_BLOCK_TYPE, props: { stored: JSON.stringify(stored) } };
    return { ...shown, children: toEditorBlocks(listOf(children) as PageBlock[]) } as PagePartialBlock;
  });
}

/** Older versions have stored pasted headings of the levels 4 to 6. */
function withKnownLevel(block: PageBlock): PageBlock {
  const isTooDeep = block.type === 'heading' && Number(block.props?.level) > MAX_HEADING_LEVEL;
  return isTooDeep ? { ...block, props: { ...block.props, level: MAX_HEADING_LEVEL } } : block;
}

/** Call it with all blocks that the editor receives. */
export function rememberUnknownProps(
  blocks: readonly PageBlock[],
  unknown: UnknownProps = new Map() as UnknownProps,
): UnknownProps {
  for (const { id, type, props, children } of blocks.filter(isRecord)) {
    const known = Object.hasOwn(SCHEMAS, type) && SCHEMAS[type]?.propSchema;
    // Blocks with addresses can't be saved after a change.
    const isUnknown = (name: string) => known && !Object.hasOwn(known, name) && !PAGE_ADDRESS_PROPS.includes(name);
    const found = Object.entries(recordOf(props)).filter(([name]) => isUnknown(name));
    if (found.length > 0) unknown.set(id, { type, props: Object.fromEntries(found) });
    else unknown.delete(id);
    rememberUnknownProps(listOf(children) as PageBlock[], unknown);
  }
  return unknown;
}

/** Returns the same list if it contains no placeholder and no block with unknown props. */
export function toStoredBlocks(blocks: readonly PageBlock[], unknown: UnknownProps): readonly PageBlock[] {
  const stored = blocks.map((block) => {
    const children = block.children && toStoredBlocks(block.children, unknown);
    const original = block.type === UNSUPPORTED_BLOCK_TYPE && parsedJson(String(block.props?.stored));
    if (isRecord(original)) return { ...original, id: block.id, children } as PageBlock;
    const more = unknown.get(block.id);
    if (more?.type === block.type) return { ...block, props: { ...more.props, ...block.props }, children } as PageBlock;
    return children === block.children ? block : { ...block, children };
  });
  return stored.every((block, index) => block === blocks[index]) ? blocks : stored;
}

let editorSchema: Parameters<typeof blockToNode>[1] | undefined;

function canShow(block: PageBlock): boolean {
  if (hasTooManyColumns(block)) return false;
  // Converting a large table twice would be slow.
  if (hasPlainText(block)) return true;
  editorSchema ??= BlockNoteEditor.create({ schema: pageSchema }).pmSchema;
  try {
    // Unknown text styles and inline items cause the same error as unknown types of blocks.
    blockToNode({ ...block, children: [] } as PagePartialBlock, editorSchema);
    return true;
  } catch {
    return false; // The page shows a placeholder instead.
  }
}

/** Damaged content can have cells that span millions of columns. Opening them would freeze the window. */
function hasTooManyColumns({ content }: PageBlock): boolean {
  return listOf(recordOf(content).rows).some((row) => {
    const spans = listOf(recordOf(row).cells).map((cell) => Number(recordOf(recordOf(cell).props).colspan ?? 1));
    return spans.reduce((sum, span) => sum + span, 0) > MAX_TABLE_COLUMNS;
  });
}

function hasPlainText({ type, content }: PageBlock): boolean {
  const kind = Object.hasOwn(SCHEMAS, type) && SCHEMAS[type]?.content;
  if (kind === 'inline') return isPlainText(content);
  const { rows } = recordOf(content);
  return kind === 'table' && Array.isArray(rows) && rows.every(isPlainRow);
}

function isPlainRow(row: unknown): boolean {
  const { cells } = recordOf(row);
  return (
    Array.isArray(cells) && cells.every((cell) => isPlainText(Array.isArray(cell) ? cell : recordOf(cell).content))
  );
}

function isPlainText(items: unknown): boolean {
  const isKnownStyle = (name: string) => Object.hasOwn(pageSchema.styleSchema, name);
  const isPlain = ({ type, text, styles }: LooseRecord) =>
    type === 'text' && typeof text === 'string' && Object.keys(recordOf(styles)).every(isKnownStyle);
  return Array.isArray(items) && items.map(recordOf).every(isPlain);
}
