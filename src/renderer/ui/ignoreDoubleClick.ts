import type { MouseEvent } from 'react';

/**
 * For buttons that remove an item from a list: the button of the next item moves under the pointer, so a double click
 * would remove that item too.
 */
export function ignoreDoubleClick(remove: () => void) {
  return (event: MouseEvent): void => {
    if (event.detail <= 1) remove();
  };
}
