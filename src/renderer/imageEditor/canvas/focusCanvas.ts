/** Sends the next keys to the text that is being written. Without one, they are shortcuts. */
export function focusCanvas(): void {
  const canvas = document.querySelector<HTMLElement>('[data-image-canvas]');
  (canvas?.querySelector('textarea') ?? canvas)?.focus({ preventScroll: true });
}
