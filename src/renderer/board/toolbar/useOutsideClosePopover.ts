import { useState } from 'react';
import { useEscape } from '../../ui/index.ts';

/** For a popover of the toolbar, which tells `setOpen` of a press outside it. */
export function useOutsideClosePopover() {
  const [open, setOpen] = useState(false);
  // The keys are the board's, which would let go of the selection.
  useEscape(open, () => setOpen(false));
  return { open, setOpen };
}
