/** Keeps the focus and the cursor where the user expects the next letters. */
import { createExtension } from '@blocknote/core';

/** A part of the view that its types don't declare. */
interface ViewWithInput {
  input: { lastFocus: number };
}

const CONTROLS_IN_LINES = '[data-content-type=checkListItem] input, [data-content-type=callout] button';
/** They can move the cursor to the start of the page. */
const MOVING_KEYS = /^(Home|PageUp|ArrowLeft|ArrowUp)$/;

export const keepFocus = createExtension(({ editor }) => ({
  key: 'keepFocus',
  mount({ dom, signal }) {
    // The editor would move the cursor to the start of the line whose check box or callout icon is clicked. It ignores
    // the click if its default action is prevented before it receives the event.
    const onMouseDown = (event: MouseEvent) => {
      const isControl = event.target instanceof Element && event.target.closest(CONTROLS_IN_LINES) !== null;
      if (isControl && document.activeElement === dom) event.preventDefault();
    };
    dom.addEventListener('mousedown', onMouseDown, { capture: true, signal });
    // When the editor gets the focus, the browser remembers a cursor at the start as "before the first line". If Enter
    // then adds a line above, the next letters would go there.
    const onFocus = () => {
      const cursor = getSelection();
      if (cursor?.isCollapsed && dom.contains(cursor.anchorNode))
        cursor.collapse(cursor.anchorNode, cursor.anchorOffset);
    };
    dom.addEventListener('focus', onFocus, { signal });
    // Shortly after the focus, the editor moves a cursor back that jumps to the start, because browsers may reset it. But
    // after a key such as Home, the user has moved it, and would type at the old place.
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (MOVING_KEYS.test(key)) (editor.prosemirrorView as unknown as ViewWithInput).input.lastFocus = 0;
    };
    dom.addEventListener('keydown', onKeyDown, { capture: true, signal });
  },
}));
