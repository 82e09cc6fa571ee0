/**
 * Selects an image within a line when it is clicked. Otherwise, the cursor would stay where it was, and Delete would
 * remove text there instead of the clicked seal.
 */
import { createExtension } from '@blocknote/core';
import { NodeSelection } from 'prosemirror-state';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../../shared/pages/pageBlocks.ts';

export const selectInlineImages = createExtension(({ editor }) => ({
  key: 'selectInlineImages',
  mount({ dom, signal }) {
    const onClick = ({ target, shiftKey }: MouseEvent) => {
      const image = target instanceof Element && target.closest(`[data-inline-content-type=${PAGE_INLINE_IMAGE_TYPE}]`);
      if (!image || !editor.isEditable || shiftKey) return;
      const start = editor.prosemirrorView.posAtDOM(image, 0);
      editor.transact((change) => change.setSelection(NodeSelection.create(change.doc, start)));
    };
    dom.addEventListener('click', onClick, { signal });
  },
}));
