/**
 * Replaces blocks that the editor can't show with placeholders, and restores them before the page is saved. A newer
 * version of the program can add types of blocks, and the editor would throw an error for the whole page.
 */
import { BlockNoteEditor, blockToNode } from '@blocknote/core';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf, parsedJson } from '../../../../../shared/records/looseValues.ts';
import { type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { UNSUPPORTED_BLOCK_TYPE } from './UnsupportedBlock.tsx';

export function toEditorBlocks(blocks: readonly PageBlock[]): PagePartialBlock[] {
  return blocks.filter(isRecord).map((block) => {
    const { id, children, ...stored } = block;
    const shown = canShow(block)
      ? block
      : { id, type: UNSUPPORTED_BLOCK_TYPE, props: { stored: JSON.stringify(stored) } };
    return { ...shown, children: toEditorBlocks(listOf(children) as PageBlock[]) } as PagePartialBlock;
  });
}

/** Returns the same list if it contains no placeholder. */
export function toStoredBlocks(blocks: readonly PageBlock[]): readonly PageBlock[] {
  const stored = blocks.map((block) => {
    const children = block.children && toStoredBlocks(block.children);
    const original = block.type === UNSUPPORTED_BLOCK_TYPE && parsedJson(String(block.props?.stored));
    if (isRecord(original)) return { ...original, id: block.id, children } as PageBlock;
    return children === block.children ? block : { ...block, children };
  });
  return stored.every((block, index) => block === blocks[index]) ? blocks : stored;
}

let editorSchema: Parameters<typeof blockToNode>[1] | undefined;

/** Tries it, because unknown text styles and inline items cause the same error as unknown types of blocks. */
function canShow(block: PageBlock): boolean {
  editorSchema ??= BlockNoteEditor.create({ schema: pageSchema }).pmSchema;
  try {
    blockToNode({ ...block, children: [] } as PagePartialBlock, editorSchema);
    return true;
  } catch {
    return false; // The page shows a placeholder instead.
  }
}
