import { type FocusEvent, type KeyboardEvent, type MouseEvent, useRef } from 'react';
import type { PageEditorCore } from '../pageSchema.tsx';

/**
 * Returns the focus from the ribbon to the text after every action, so that the user can continue to write. The result
 * contains the event handlers for the ribbon. They also receive the events of its menus, wherever these are rendered.
 */
export function useReturnToText(editor: PageEditorCore) {
  /** The field of an estimate that had the focus before the ribbon. */
  const field = useRef<HTMLElement | null>(null);
  const isDone = useRef(false);

  function returnToText(): void {
    isDone.current = true;
    if (field.current?.isConnected) field.current.focus();
    else editor.focus();
  }

  return {
    onPointerDownCapture() {
      isDone.current = false;
      // A click leaves the focus in the text, so `onFocus` is not called.
      if (document.activeElement === editor.domElement) field.current = null;
    },
    onKeyDownCapture({ key }: KeyboardEvent) {
      isDone.current = key === 'Escape';
    },
    onFocus({ target, relatedTarget, currentTarget }: FocusEvent) {
      // Some menus give the focus to their button when they close, which is later than the click. Fields keep the focus:
      // Ctrl+K opens that of a link without any event in the ribbon before.
      if (isDone.current && target instanceof HTMLButtonElement) returnToText();
      else if (relatedTarget instanceof HTMLElement && !currentTarget.contains(relatedTarget))
        field.current = relatedTarget.matches('[data-field]') ? relatedTarget : null;
    },
    onClick({ target }: MouseEvent) {
      const control = target instanceof Element ? target.closest('button, [role^="menuitem"]') : null;
      // The other buttons open menus and forms, which need the focus.
      if (control && !control.hasAttribute('aria-haspopup')) returnToText();
    },
    onKeyDown({ key }: KeyboardEvent) {
      if (key === 'Escape') returnToText();
    },
  };
}
