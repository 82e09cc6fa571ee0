/** The tools flow into a further column when the window is too low, and that is wider than the rail. */
export function isToolRailOverflowing(rail: HTMLElement): boolean {
  const tools = rail.firstElementChild;
  if (!tools) return false;
  const wasCompact = rail.hasAttribute('data-compact');
  // Measured with the words, or the rail would never get them back.
  rail.removeAttribute('data-compact');
  const style = getComputedStyle(rail);
  const lengthOf = (property: string) => Number.parseFloat(style.getPropertyValue(property)) || 0;
  const needed = tools.getBoundingClientRect().width + lengthOf('--board-rail-extra') + 2 * lengthOf('--sorn-space-6');
  const isOverflowing = needed > rail.clientWidth;
  if (wasCompact) rail.setAttribute('data-compact', 'true');
  return isOverflowing;
}
