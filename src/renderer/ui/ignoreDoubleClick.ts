import type { MouseEvent } from 'react';

/**
 * For buttons that have a successor under the pointer after the first click. A double click would also remove the next
 * item of a list, or copy the copy that has just opened.
 */
export function ignoreDoubleClick(run: () => void) {
  return (event: MouseEvent): void => {
    if (event.detail <= 1) run();
  };
}
