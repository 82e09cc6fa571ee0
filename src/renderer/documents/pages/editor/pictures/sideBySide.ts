/** Pictures beside each other are the children of one block. */
import type { PageEditorCore, PagePartialBlock } from '../pageSchema.tsx';

type Placed = NonNullable<ReturnType<PageEditorCore['getBlock']>>;

/** The group that a block is, or that a picture stands in. */
export function groupOf(editor: PageEditorCore, block: Placed): Placed | null {
  if (block.type === 'imageRow') return block;
  const parent = block.type === 'image' ? editor.getParentBlock(block) : undefined;
  return parent?.type === 'imageRow' ? parent : null;
}

/** What a picture can go beside: the one after it, else the one before. */
export function neighbourOf(editor: PageEditorCore, block: Placed): Placed | null {
  if (block.type !== 'image') return null;
  const isPicture = (other: Placed | undefined) => other?.type === 'image' || other?.type === 'imageRow';
  const sides = [editor.getNextBlock(block), editor.getPrevBlock(block)];
  return sides.find(isPicture) ?? null;
}

export function joinPictures(editor: PageEditorCore, blockId: string): void {
  const block = editor.getBlock(blockId);
  const neighbour = block && neighbourOf(editor, block);
  if (!block || !neighbour) return;
  const isAfter = editor.getNextBlock(block)?.id === neighbour.id;
  const others = neighbour.type === 'imageRow' ? neighbour.children : [neighbour];
  const children = (isAfter ? [block, ...others] : [...others, block]) as PagePartialBlock[];
  editor.transact(() => {
    editor.replaceBlocks([block, neighbour], [{ type: 'imageRow', children } as PagePartialBlock]);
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
