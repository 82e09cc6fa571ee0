import type { AppWindow, ChannelEvent } from '../../desktop/contract.ts';

/** Whether a call comes from the main window's own page, as opposed to another window or a frame inside the page. */
export function isFromMainWindow({ sender, senderFrame }: ChannelEvent, window: AppWindow | null): boolean {
  if (!window || window.destroyed || sender.destroyed || sender !== window.page) return false;
  return senderFrame !== null && !senderFrame.destroyed && senderFrame.parent === null;
}
