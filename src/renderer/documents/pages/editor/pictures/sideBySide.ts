/** Places images side by side. They are children of a common block. */
import type { PageBlockInEditor } from '../currentBlock.ts';
import type { PageEditorCore, PagePartialBlock } from '../pageSchema.tsx';

/** Returns the block if it is a group of images, or the group that contains the image. */
export function groupOf(editor: PageEditorCore, block: PageBlockInEditor): PageBlockInEditor | null {
  if (block.type === 'imageRow') return block;
  const parent = block.type === 'image' ? editor.getParentBlock(block) : undefined;
  return parent?.type === 'imageRow' ? parent : null;
}

/** Returns the image beside which this one can be placed: the next one, otherwise the previous one. */
export function neighborOf(editor: PageEditorCore, block: PageBlockInEditor): PageBlockInEditor | null {
  if (block.type !== 'image') return null;
  const isPicture = (other: PageBlockInEditor | undefined) => other?.type === 'image' || other?.type === 'imageRow';
  const sides = [editor.getNextBlock(block), editor.getPrevBlock(block)];
  return sides.find(isPicture) ?? null;
}

export function joinPictures(editor: PageEditorCore, blockId: string): void {
  const block = editor.getBlock(blockId);
  const neighbor = block && neighborOf(editor, block);
  if (!block || !neighbor) return;
  const isAfter = editor.getNextBlock(block)?.id === neighbor.id;
  const others = neighbor.type === 'imageRow' ? neighbor.children : [neighbor];
  const children = (isAfter ? [block, ...others] : [...others, block]) as PagePartialBlock[];
  editor.transact(() => {
    editor.replaceBlocks([block, neighbor], [{ type: 'imageRow', children } as PagePartialBlock]);
  });
}

export function separatePictures(editor: PageEditorCore, groupId: string): void {
  const group = editor.getBlock(groupId);
  if (group?.type !== 'imageRow') return;
  editor.transact(() => {
    if (group.children.length) editor.replaceBlocks([group], group.children as PagePartialBlock[]);
    else editor.removeBlocks([group]);
  });
}
