/**
 * Finds out whether the user printed or cancelled, which the browser doesn't report to the page. The browser's print
 * dialog is itself a page that can be observed. If another dialog appears, such as the system's own, the result is
 * unknown and counts as printed.
 */
import { pageCall } from '../pageScript.ts';
import type { Protocol } from '../protocol.ts';

const BINDING = 'tellOfEnd';

export function isPrintDialog(url: string): boolean {
  return url.startsWith('chrome://print/');
}

/** Returns false if the user closed the print dialog without printing. */
export async function waitUntilPrinted(protocol: Protocol, print: () => Promise<unknown>): Promise<boolean> {
  let isPrinted = true;
  let stopListening = () => {};
  /** The dialog gets its address a moment after it was created. */
  const opening = new Set<string>();
  const stopWatching = [
    protocol.on('Target.targetCreated', ({ targetInfo: { type, url, targetId } }) => {
      if (type === 'other' && !url) opening.add(targetId);
    }),
    // The user pressed Escape before the dialog had an address.
    protocol.on('Target.targetDestroyed', ({ targetId }) => {
      if (opening.has(targetId)) isPrinted = false;
    }),
  ];
  const stopWaiting = protocol.on('Target.targetInfoChanged', ({ targetInfo: { url, targetId } }) => {
    if (url) opening.delete(targetId);
    if (!isPrintDialog(url)) return;
    stopWaiting();
    isPrinted = false;
    listenTo(targetId).catch((error) => {
      // A dialog that was closed immediately printed nothing. If the dialog can't be observed for another reason, the
      // result is unknown.
      if (error.code !== 'browser_gone') isPrinted = true;
    });
  });

  async function listenTo(targetId: string) {
    const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
    const dialog = protocol.session(sessionId);
    stopListening = dialog.on('Runtime.bindingCalled', () => {
      isPrinted = true;
    });
    await dialog.send('Runtime.addBinding', { name: BINDING });
    await dialog.send('Runtime.evaluate', { expression: pageCall(reportDialogEnd, BINDING) });
  }

  try {
    await print();
    return isPrinted;
  } finally {
    for (const stop of [...stopWatching, stopWaiting, stopListening]) stop();
  }
}

/**
 * Runs in the dialog, which sends the browser 'dialogClose' when it ends, and 'closePrintPreviewDialog' before that if
 * it was cancelled.
 */
function reportDialogEnd(binding: string): void {
  const { chrome, [binding]: tell } = globalThis as unknown as Record<string, (text: string) => void> & {
    chrome: { send(message: string, ...values: unknown[]): void };
  };
  const { send } = chrome;
  let isCancelled = false;
  chrome.send = (message, ...values) => {
    if (message === 'closePrintPreviewDialog') isCancelled = true;
    if (message === 'dialogClose' && !isCancelled) tell?.('');
    send.call(chrome, message, ...values);
  };
}
