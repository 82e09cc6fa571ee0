/**
 * The browser shows the address of a link that somebody points at or reaches by Tab, as on a web page. So links within the
 * program lose their `href` in that moment, and a click is followed from here.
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

/** Without an address, the browser makes no click of the key. */
function pressLink(event: KeyboardEvent): void {
  const link = hiddenLink(event);
  if (!link || event.target !== link || event.key !== 'Enter' || event.defaultPrevented) return;
  event.preventDefault();
  link.click();
}
