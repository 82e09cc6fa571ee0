/**
 * The browser displays the address of a link while it is hovered or focused, as on a web page. To prevent that,
 * internal links lose their `href` at that moment, and this module handles the click.
 */
export function hideLinkAddresses(): void {
  document.addEventListener('mouseover', hideAddress, { capture: true });
  document.addEventListener('focusin', hideAddress, { capture: true });
  document.addEventListener('click', followLink);
  document.addEventListener('keydown', pressLink);
}

function hideAddress({ target }: Event): void {
  const link = target instanceof Element ? target.closest<HTMLAnchorElement>('a[href^="#/"]') : null;
  if (!link) return;
  link.dataset.address = link.getAttribute('href') ?? '';
  link.role = 'link';
  link.tabIndex = 0;
  link.removeAttribute('href');
}

function hiddenLink({ target }: Event): HTMLAnchorElement | null {
  return target instanceof Element ? target.closest<HTMLAnchorElement>('a[data-address]:not([href])') : null;
}

function followLink(event: Event): void {
  const address = hiddenLink(event)?.dataset.address;
  if (address && !event.defaultPrevented) location.hash = address;
}

/** Without an `href`, the browser does not turn Enter into a click. */
function pressLink(event: KeyboardEvent): void {
  const link = hiddenLink(event);
  if (!link || event.target !== link || event.key !== 'Enter' || event.defaultPrevented) return;
  event.preventDefault();
  link.click();
}
