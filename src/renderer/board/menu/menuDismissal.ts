/** Reads and closes the menus as they are at the time of the click. */
export interface OpenMenus {
  contextMenu: () => unknown;
  canvasMenu: () => unknown;
  setContextMenu: (menu: null) => void;
  setCanvasMenu: (menu: null) => void;
}

/** One listener for the life of the canvas; answers the function that ends it. */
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
