const SCROLLS = ['auto', 'scroll'];

/** Scrolls only within the dialog, and keeps the top of the element visible. */
export function scrollIntoDialogView(element: HTMLElement): void {
  for (let ancestor = element.parentElement; ancestor; ancestor = ancestor.parentElement) {
    if (SCROLLS.includes(getComputedStyle(ancestor).overflowY)) {
      const [own, view] = [element.getBoundingClientRect(), ancestor.getBoundingClientRect()];
      if (own.bottom > view.bottom) ancestor.scrollTop += Math.min(own.bottom - view.bottom, own.top - view.top);
      else if (own.top < view.top) ancestor.scrollTop -= view.top - own.top;
    }
    if (ancestor === document.body || ancestor.getAttribute('role') === 'dialog') return;
  }
}
