/**
 * The browser keeps from a page what became of its print dialog. But the dialog is a page, too, and tells the browser.
 * Where it is of another make, as the system's own, nobody can know, and the page counts as printed.
 */
import { pageCall } from '../pageScript.ts';
import type { Protocol } from '../protocol.ts';

const BINDING = 'tellOfEnd';

export function isPrintDialog(url: string): boolean {
  return url.startsWith('chrome://print/');
}

/** False when the user closed the dialog that `print` opens without printing. */
export async function untilPrinted(protocol: Protocol, print: () => Promise<unknown>): Promise<boolean> {
  let isPrinted = true;
  let stopListening = () => {};
  /** The dialog gets its address a moment after it was created. */
  const opening = new Set<string>();
  const stopWatching = [
    protocol.on('Target.targetCreated', ({ targetInfo: { type, url, targetId } }) => {
      if (type === 'other' && !url) opening.add(targetId);
    }),
    // Escape was pressed before the dialog had an address.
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
      // One that was closed at once printed nothing. Of one that can't be heard nobody knows.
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
    await dialog.send('Runtime.evaluate', { expression: pageCall(tellOfEnd, BINDING) });
  }

  try {
    await print();
    return isPrinted;
  } finally {
    for (const stop of [...stopWatching, stopWaiting, stopListening]) stop();
  }
}

/** Runs in the dialog, which takes leave of the browser after a print, and with one word more when it is cancelled. */
function tellOfEnd(binding: string): void {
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
