/** Decides whether a clipboard command belongs to the selected text, an open panel, or the board. */

export const COPY_BOARD = 'copy-board';
export const PASTE_BOARD = 'paste-board';

export interface ClipboardSituation {
  hasTextSelection: boolean;
  /** True while a panel, dialog or text field has the focus. */
  isPanelOwner: boolean;
  hasBoardSelection: boolean;
}

export type ClipboardOwner = typeof COPY_BOARD | typeof PASTE_BOARD | 'page';

export function routeClipboard(
  command: 'copy' | 'cut' | 'paste',
  { hasTextSelection, isPanelOwner, hasBoardSelection }: ClipboardSituation,
): ClipboardOwner {
  if (isPanelOwner) return 'page';
  if (command === 'paste') return PASTE_BOARD;
  return hasBoardSelection && !hasTextSelection ? COPY_BOARD : 'page';
}
