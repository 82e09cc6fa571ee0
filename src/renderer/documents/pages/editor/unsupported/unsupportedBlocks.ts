/**
 * Replaces blocks that the editor doesn't know with placeholders, for example those of a newer version of the program. It would
 * throw an error for the whole page.
 */
import { BlockNoteEditor, blockToNode } from '@blocknote/core';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { isRecord, listOf, parsedJson } from '../../../../../shared/records/looseValues.ts';
import { MAX_HEADING_LEVEL, type PagePartialBlock, pageSchema } from '../pageSchema.tsx';
import { UNSUPPORTED_BLOCK_TYPE } from './UnsupportedBlock.tsx';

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

export function toStoredBlocks(blocks: readonly PageBlock[]): readonly PageBlock[] {
  return blocks.map((block) => {
    const children = toStoredBlocks(block.children ?? []);
    const stored = block.type === UNSUPPORTED_BLOCK_TYPE && parsedJson(String(block.props?.stored));
    return { ...(isRecord(stored) ? (stored as PageBlock) : block), id: block.id, children } as PageBlock;
  });
}

let editorSchema: Parameters<typeof blockToNode>[1] | undefined;

function canShow(block: PageBlock): boolean {
  editorSchema ??= BlockNoteEditor.create({ schema: pageSchema }).pmSchema;
  try {
    blockToNode({ ...block, children: [] } as PagePartialBlock, editorSchema);
    return true;
  } catch {
    return false; // The page shows a placeholder instead.
  }
}
