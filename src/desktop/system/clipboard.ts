import type { AppWindow, Clipboard } from '../contract.ts';
import { pageCall } from '../pageScript.ts';
import type { Protocol, Session } from '../protocol.ts';
import { readPageText } from './pageText.ts';
import type { SchemeServer } from './schemes.ts';

/** Accesses the system's clipboard through a window's page, because only the browser is connected to the desktop. */
export function createClipboard({
  browser,
  sessionOf,
  schemes,
}: {
  browser: () => Pick<Protocol, 'send'>;
  sessionOf: (window: AppWindow) => Pick<Session, 'send'>;
  schemes: Pick<SchemeServer, 'offer'>;
}): Clipboard {
  let last: Promise<unknown> = Promise.resolve();

  /** Runs one operation at a time: each needs the focus, and the end of one would take it from the next. */
  function run(window: AppWindow, expression: string): Promise<string | null> {
    const turn = last.then(async () => {
      const session = sessionOf(window);
      const origin = new URL(window.page.url).origin;
      await allowClipboard(browser(), origin);
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        return await readPageText(session, expression);
      } finally {
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    });
    last = turn.catch(() => {});
    return turn;
  }

  return {
    async readImage(window) {
      const picture = await run(window, pageCall(readImageInPage));
      return picture === null ? null : Buffer.from(picture, 'base64');
    },
    async writeImage(window, png) {
      await schemes.offer({ headers: { 'Content-Type': 'image/png' }, body: png }, (address) =>
        // The host is left out, because a window of a partition has its own origin, which serves the same path.
        run(window, pageCall(writeImageInPage, new URL(address).pathname)),
      );
    },
    async writeText(window, text) {
      await run(window, pageCall(writeTextInPage, text));
    },
  };
}

/**
 * Grants clipboard access to the program's own pages: a paste command in a menu doesn't get a clipboard event to read
 * from.
 */
export async function allowClipboard(browser: Pick<Protocol, 'send'>, origin: string): Promise<void> {
  const allow = (name: string) =>
    browser.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
  await Promise.all([allow('clipboard-read'), allow('clipboard-write')]);
}

async function readImageInPage(): Promise<string | null> {
  const items = await navigator.clipboard.read();
  const picture = items.find((item) => item.types.includes('image/png'));
  if (!picture) return null;
  const blob = await picture.getType('image/png');
  return new Uint8Array(await blob.arrayBuffer()).toBase64();
}

async function writeImageInPage(address: string): Promise<null> {
  const answer = await fetch(address);
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await answer.blob() })]);
  return null;
}

async function writeTextInPage(text: string): Promise<null> {
  await navigator.clipboard.writeText(text);
  return null;
}
