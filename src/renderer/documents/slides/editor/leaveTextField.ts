const TEXT_FIELDS = 'textarea, input[type="text"]:not([readonly]), input:not([type], [readonly])';

/**
 * Ends typing in a field of the canvas or the properties panel, which applies the text to its object. Without this,
 * text that was typed last would not be saved when the page changes or the window closes.
 */
export function leaveTextField(): void {
  const field = document.activeElement;
  // The canvas library ends its own texts.
  if (!(field instanceof HTMLElement) || !field.matches(TEXT_FIELDS) || field.matches('[data-fabric]')) return;
  if (field.closest('aside, [data-slide-stage]')) field.blur();
}
