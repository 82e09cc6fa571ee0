import { useState } from 'react';
import { useEscape } from '../../ui/index.ts';

/** The state of a toolbar popover. The popover calls `setOpen(false)` for a click outside. */
export function useOutsideClosePopover() {
  const [open, setOpen] = useState(false);
  // Handle Escape here. Otherwise the board would get the key and clear the selection.
  useEscape(open, () => setOpen(false));
  return { open, setOpen };
}
