/** Opens the closed toggle lists that hide this element. */
export function openToggles(hidden: Element | null | undefined): void {
  if (!hidden) return;
  for (const button of document.querySelectorAll<HTMLElement>('.bn-toggle-button[aria-expanded="false"]')) {
    if (button.parentElement?.querySelector('.bn-block-group')?.contains(hidden)) button.click();
  }
}
