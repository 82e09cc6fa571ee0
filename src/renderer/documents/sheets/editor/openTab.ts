/**
 * Keeps the open tab visible when the tab bar gets narrower, for example because the sum of the selected cells appears. The
 * editor only scrolls to a tab of which a part is still visible.
 */
export function keepOpenTabVisible(container: HTMLElement): void {
  const tabs = container.querySelector('[data-u-comp="slide-tab-bar"]');
  if (!tabs) return;
  new ResizeObserver(() => {
    tabs.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }).observe(tabs);
}
