/** Keeps the focus and the cursor where the user expects the next letters. */
import { createExtension } from '@blocknote/core';

/** A part of the view that its types don't declare. */
interface ViewWithInput {
  input: { lastFocus: number };
}

export const keepFocus = createExtension(({ editor }) => ({
  key: 'keepFocus',
  mount({ dom, signal }) {
    // A check box would take the focus, and everything that is typed next would be lost.
    const onMouseDown = (event: MouseEvent) => {
      const isBox = event.target instanceof Element && event.target.matches('[data-content-type=checkListItem] input');
      if (isBox) event.preventDefault();
    };
    dom.addEventListener('mousedown', onMouseDown, { signal });
    // When the editor gets the focus, the browser remembers a cursor at the start as "before the first line". If Enter
    // then adds a line above, the next letters would go there.
    const onFocus = () => {
      const cursor = getSelection();
      if (cursor?.isCollapsed && dom.contains(cursor.anchorNode))
        cursor.collapse(cursor.anchorNode, cursor.anchorOffset);
    };
    dom.addEventListener('focus', onFocus, { signal });
    // Shortly after the focus, the editor moves a cursor back that jumps to the start, because browsers may reset it. But
    // after Home, the user has moved it, and would type at the old place.
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === 'Home') (editor.prosemirrorView as unknown as ViewWithInput).input.lastFocus = 0;
    };
    dom.addEventListener('keydown', onKeyDown, { capture: true, signal });
  },
}));
