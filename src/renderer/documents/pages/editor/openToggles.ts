/** Opens the closed toggle lists that hide this element. */
export function openToggles(hidden: Element | null | undefined): void {
  for (const button of closedToggles(hidden)) button.click();
}

/** Returns the buttons of the closed toggle lists that hide this element. */
export function closedToggles(hidden: Element | null | undefined): HTMLElement[] {
  if (!hidden) return [];
  const buttons = document.querySelectorAll<HTMLElement>('.bn-toggle-button[aria-expanded="false"]');
  return [...buttons].filter(({ parentElement }) => parentElement?.querySelector('.bn-block-group')?.contains(hidden));
}
