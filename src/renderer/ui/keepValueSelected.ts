const SHORT_VALUES = 'input:is([inputmode="numeric"], [inputmode="decimal"], [data-short-value])';

/**
 * Keeps a number or a date selected at the first click after the keyboard has selected it. Otherwise, a click into the field
 * that Tab has already reached would change 2 days to 24, instead of 4. Another click places the caret.
 */
export function keepValueSelected(): () => void {
  let pressed: EventTarget | null = null;
  let isKept = false;
  const onMouseDown = ({ target, button, ctrlKey }: MouseEvent) => {
    isKept = false;
    // The context menu needs the selection, for example to replace it by pasting.
    if (button !== 0 || ctrlKey) return;
    isKept = target !== pressed && isSelectedValue(target);
    pressed = target;
    // In a selected text, Chromium only places the caret after the click, which would remove the selection again.
    if (isKept) (target as HTMLInputElement).setSelectionRange(0, 0);
  };
  const onClick = ({ target }: MouseEvent) => {
    if (!isKept || !(target instanceof HTMLInputElement)) return;
    if (target.selectionStart === target.selectionEnd) target.select();
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === 'Tab') pressed = null;
  };
  document.addEventListener('mousedown', onMouseDown, { capture: true });
  document.addEventListener('click', onClick, { capture: true });
  document.addEventListener('keydown', onKeyDown, { capture: true });
  return () => {
    document.removeEventListener('mousedown', onMouseDown, { capture: true });
    document.removeEventListener('click', onClick, { capture: true });
    document.removeEventListener('keydown', onKeyDown, { capture: true });
  };
}

function isSelectedValue(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLInputElement) || target !== document.activeElement || !target.matches(SHORT_VALUES))
    return false;
  const { value, selectionStart, selectionEnd } = target;
  return value !== '' && selectionStart === 0 && selectionEnd === value.length;
}
