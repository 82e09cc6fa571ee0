/**
 * Returns whether the tool rail needs its compact form: in a low window the tools wrap into a second column, which is
 * wider than the rail.
 */
export function isToolRailOverflowing(rail: HTMLElement): boolean {
  const tools = rail.firstElementChild;
  if (!tools) return false;
  const wasCompact = rail.hasAttribute('data-compact');
  // Measure the rail with labels. Otherwise it would stay compact forever.
  rail.removeAttribute('data-compact');
  const style = getComputedStyle(rail);
  const lengthOf = (property: string) => Number.parseFloat(style.getPropertyValue(property)) || 0;
  const needed = tools.getBoundingClientRect().width + lengthOf('--board-rail-extra') + 2 * lengthOf('--sorn-space-6');
  const isOverflowing = needed > rail.clientWidth;
  if (wasCompact) rail.setAttribute('data-compact', 'true');
  return isOverflowing;
}
