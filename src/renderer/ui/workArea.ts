/**
 * The work area is what the user works on, for example a board or an image. It keeps the keyboard while the user clicks
 * buttons around it. Otherwise the next Delete, Space or arrow key would go to the last clicked button.
 */
const areas: HTMLElement[] = [];

/** The current work area, or null on pages without one. Focus it when a field in the frame of the window is closed. */
export const workArea = {
  get current(): HTMLElement | null {
    return areas.at(-1) ?? null;
  },
};

/** Makes the element the work area until the returned function is called. The element must be focusable. */
export function followWorkArea(area: HTMLElement): () => void {
  areas.push(area);
  if (areas.length === 1) {
    document.addEventListener('mousedown', keepFocus);
    document.addEventListener('beforeinput', keepUndo);
  }
  return () => {
    areas.splice(areas.indexOf(area), 1);
    if (areas.length > 0) return;
    document.removeEventListener('mousedown', keepFocus);
    document.removeEventListener('beforeinput', keepUndo);
  };
}

/**
 * If nothing is left to undo and no field has the focus, the browser undoes the typing in another field, such as the search,
 * and focuses it. The next redo would then go there, too.
 */
function keepUndo(event: InputEvent): void {
  const isInField = document.activeElement?.matches('input, textarea, [contenteditable="true"]');
  if (!isInField && event.inputType.startsWith('history')) event.preventDefault();
}

function keepFocus(event: MouseEvent): void {
  // Some menu entries are buttons with a field inside, such as "Insert [1] rows above". The field needs the focus.
  const control = event.target instanceof Element ? event.target.closest('button, input, textarea, select') : null;
  // The browser would not start to drag an element if this event were prevented. Entries of a list take the focus, too:
  // Delete must not remove what is selected in the work area.
  const takesFocus = '[draggable="true"], [aria-modal="true"], [data-entry]';
  if (!control?.matches('button') || control.closest(takesFocus) || event.defaultPrevented) return;
  // Fields and buttons beside the work area, for example in a panel, keep the focus for their own shortcuts.
  if (!isFree(document.activeElement)) return;
  event.preventDefault();
  workArea.current?.focus({ preventScroll: true });
}

/**
 * Returns whether the work area, nothing, or an element of the top bar has the focus. Dialogs, panels and viewers have
 * headers, too. They keep the focus: otherwise Delete would remove what is selected behind them.
 */
function isFree(focused: Element | null): boolean {
  const header = focused?.closest('header');
  const isInTopBar = header != null && !header.closest('section, aside, [role="dialog"]');
  return focused === workArea.current || focused === document.body || isInTopBar;
}
