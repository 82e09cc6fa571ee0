import type { AppWindow, Clipboard } from '../contract.ts';
import { pageCall } from '../pageScript.ts';
import type { Protocol, Session } from '../protocol.ts';
import { readPageText } from './pageText.ts';
import type { SchemeServer } from './schemes.ts';

/** The system's clipboard, reached through a window's page: the browser is the one that talks to the desktop. */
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

  /** One at a time: the end of one operation takes the focus that the next still needs. */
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
        // Without the host: a window may have an origin of its own, where the same is offered.
        run(window, pageCall(writeImageInPage, new URL(address).pathname)),
      );
    },
    async writeText(window, text) {
      await run(window, pageCall(writeTextInPage, text));
    },
  };
}

/** For the program's own pages: a menu that pastes gets no clipboard event to read from. */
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
