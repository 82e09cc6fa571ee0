import { dismiss, type Session } from '../protocol.ts';

/** By then, the new screen has drawn its own images. */
const SETTLED_MS = 3_000;

/**
 * Frees the decoded images of earlier screens. The browser keeps them until they fill 512 MB, because all screens of a
 * window are one page, which never closes.
 */
export function freeUnusedImages(session: Session): void {
  let timer: NodeJS.Timeout | undefined;
  session.on('Page.navigatedWithinDocument', () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      dismiss(session.send('Memory.simulatePressureNotification', { level: 'critical' }));
    }, SETTLED_MS).unref();
  });
}
