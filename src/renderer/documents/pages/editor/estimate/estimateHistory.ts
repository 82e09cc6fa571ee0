import type { Node } from 'prosemirror-model';
import { PAGE_ESTIMATE_TYPE, type PageEstimateDesign } from '../../../../../shared/pages/pageEstimateContract.ts';
import type { PageEditorCore } from '../pageSchema.tsx';

interface EstimateProps {
  design?: PageEstimateDesign;
  data?: string;
}

export interface EstimateHistory {
  /** Fills in a new estimate. An undo would only empty it, and it would be filled in again. */
  begin(data: string): void;
  /** Changes with the same `typing` number are undone together. */
  write(props: EstimateProps, typing: number | null): void;
  undo(): void;
  redo(): void;
}

export function createEstimateHistory(editor: PageEditorCore, blockId: string): EstimateHistory {
  function write(props: EstimateProps, meta: Readonly<Record<string, unknown>>): void {
    editor.transact((change) => {
      const place = findBlock(change.doc, blockId);
      if (place === null) return;
      // `updateBlock` would replace the block. The history joins replacements of the same place within half a second, so
      // that one undo would revert several fields.
      for (const [name, value] of Object.entries(props)) change.setNodeAttribute(place, name, value);
      for (const [name, value] of Object.entries(meta)) change.setMeta(name, value);
    });
  }
  function moveThrough(step: () => void): void {
    step();
    // The step may have turned the estimate back into text. Without focus, the page would ignore the next keys.
    if (editor.getBlock(blockId)?.type !== PAGE_ESTIMATE_TYPE) editor.focus();
  }
  return {
    begin: (data) => write({ data }, { addToHistory: false }),
    // The history joins all changes of one composition.
    write: (props, typing) => write(props, typing === null ? {} : { composition: typing }),
    undo: () => moveThrough(() => editor.undo()),
    redo: () => moveThrough(() => editor.redo()),
  };
}

function findBlock(document: Node, blockId: string): number | null {
  let found: number | null = null;
  document.descendants((node, position) => {
    // The content of a block is the first node in it.
    if (node.attrs.id === blockId) found = position + 1;
    return found === null;
  });
  return found;
}
