import type { AppWindow, Clipboard } from '../contract.ts';
import type { Protocol, Session } from '../protocol.ts';
import { callWithText } from './pageText.ts';

/** The system's clipboard, reached through a window's page: the browser is the one that talks to the desktop. */
export function createClipboard({
  browser,
  sessionOf,
}: {
  browser: () => Pick<Protocol, 'send'>;
  sessionOf: (window: AppWindow) => Pick<Session, 'send'>;
}): Clipboard {
  let last: Promise<unknown> = Promise.resolve();

  /** One at a time: the end of one operation takes the focus that the next still needs. */
  function run(window: AppWindow, work: (text: string) => Promise<string | null>, text?: string) {
    const turn = last.then(async () => {
      const session = sessionOf(window);
      const origin = new URL(window.page.url).origin;
      for (const name of ['clipboard-read', 'clipboard-write']) {
        await browser().send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
      }
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        return await callWithText(session, work, text);
      } finally {
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    });
    last = turn.catch(() => {});
    return turn;
  }

  return {
    async readImage(window) {
      const picture = await run(window, readImageInPage);
      return picture === null ? null : Buffer.from(picture, 'base64');
    },
    async writeImage(window, png) {
      await run(window, writeImageInPage, Buffer.from(png).toString('base64'));
    },
    async writeText(window, text) {
      await run(window, writeTextInPage, text);
    },
  };
}

async function readImageInPage(): Promise<string | null> {
  const items = await navigator.clipboard.read();
  const picture = items.find((item) => item.types.includes('image/png'));
  if (!picture) return null;
  const blob = await picture.getType('image/png');
  return new Uint8Array(await blob.arrayBuffer()).toBase64();
}

async function writeImageInPage(text: string): Promise<null> {
  const picture = new Blob([Uint8Array.fromBase64(text)], { type: 'image/png' });
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]);
  return null;
}

async function writeTextInPage(text: string): Promise<null> {
  await navigator.clipboard.writeText(text);
  return null;
}
