const TEXT_FIELDS = 'textarea, input[type="text"]:not([readonly]), input:not([type], [readonly])';

/**
 * Ends typing in a field of the properties panel, which applies the text to the selected object. Call it before another object is
 * selected, and before the page changes or the window closes. The browser removes the focus too late.
 */
export function leavePanelField(): void {
  const field = document.activeElement;
  if (field instanceof HTMLElement && field.matches(TEXT_FIELDS) && field.closest('aside')) field.blur();
}
