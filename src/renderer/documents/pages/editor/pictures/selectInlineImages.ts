/**
 * Selects an image within a line when it is clicked, and moves it when it is dragged. Otherwise, Delete would remove text
 * at the old cursor instead of the clicked seal, and a drag would add a second seal.
 */
import { createExtension, selectedFragmentToHTML } from '@blocknote/core';
import { NodeSelection } from 'prosemirror-state';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../../shared/pages/pageBlocks.ts';
import { OWN_CONTENT } from './incomingContent.ts';

export const selectInlineImages = createExtension(({ editor }) => ({
  key: 'selectInlineImages',
  mount({ dom, signal }) {
    /** Returns false if the event belongs to something else. */
    const select = ({ target }: Event) => {
      const image = target instanceof Element && target.closest(`[data-inline-content-type=${PAGE_INLINE_IMAGE_TYPE}]`);
      if (!image || !editor.isEditable) return false;
      const start = editor.prosemirrorView.posAtDOM(image, 0);
      editor.transact((change) => change.setSelection(NodeSelection.create(change.doc, start)));
      return true;
    };
    const onClick = (event: MouseEvent) => void (event.shiftKey || select(event));
    // The editor ignores drags that start on its own images.
    const onDragStart = (event: DragEvent) => {
      if (!event.dataTransfer || !select(event)) return;
      const view = editor.prosemirrorView;
      const { clipboardHTML, externalHTML } = selectedFragmentToHTML(view, editor);
      event.dataTransfer.clearData();
      event.dataTransfer.setData(OWN_CONTENT, clipboardHTML);
      event.dataTransfer.setData('text/html', externalHTML);
      view.dragging = { slice: view.state.selection.content(), move: true };
    };
    const onDragEnd = () => {
      editor.prosemirrorView.dragging = null;
    };
    dom.addEventListener('click', onClick, { signal });
    // Before `copyWithPictures` adds the source project.
    dom.addEventListener('dragstart', onDragStart, { capture: true, signal });
    dom.addEventListener('dragend', onDragEnd, { signal });
  },
}));
