/** Functions instead of values, so that the listener reads the current state at every click. */
export interface OpenMenus {
  contextMenu: () => unknown;
  canvasMenu: () => unknown;
  setContextMenu: (menu: null) => void;
  setCanvasMenu: (menu: null) => void;
}

/** Adds one listener for the lifetime of the canvas. Returns the function that removes it. */
export function dismissMenusOnOutsideClick({
  contextMenu,
  canvasMenu,
  setContextMenu,
  setCanvasMenu,
}: OpenMenus): () => void {
  const dismiss = ({ target }: MouseEvent) => {
    if (target instanceof Element && target.closest('[data-menu="true"]')) return;
    if (contextMenu()) setContextMenu(null);
    if (canvasMenu()) setCanvasMenu(null);
  };
  document.addEventListener('click', dismiss);
  return () => document.removeEventListener('click', dismiss);
}
