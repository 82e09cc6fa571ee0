import type { AppWindow, Clipboard } from '../contract.ts';
import type { Protocol, Session } from '../protocol.ts';
import { callWithText } from './pageText.ts';

const READ_IMAGE = `async () => {
  const items = await navigator.clipboard.read();
  const picture = items.find((item) => item.types.includes('image/png'));
  if (!picture) return null;
  const blob = await picture.getType('image/png');
  return new Uint8Array(await blob.arrayBuffer()).toBase64();
}`;

const WRITE_IMAGE = `async (text) => {
  const picture = new Blob([Uint8Array.fromBase64(text)], { type: 'image/png' });
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })]);
  return null;
}`;

const WRITE_TEXT = `async (text) => {
  await navigator.clipboard.writeText(text);
  return null;
}`;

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
  function run(window: AppWindow, functionSource: string, text?: string): Promise<string | null> {
    const turn = last.then(async () => {
      const session = sessionOf(window);
      const origin = new URL(window.page.url).origin;
      for (const name of ['clipboard-read', 'clipboard-write']) {
        await browser().send('Browser.setPermission', { permission: { name }, setting: 'granted', origin });
      }
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      try {
        return await callWithText(session, functionSource, text);
      } finally {
        await session.send('Emulation.setFocusEmulationEnabled', { enabled: false });
      }
    });
    last = turn.catch(() => {});
    return turn;
  }

  return {
    async readImage(window) {
      const picture = await run(window, READ_IMAGE);
      return picture === null ? null : Buffer.from(picture, 'base64');
    },
    async writeImage(window, png) {
      await run(window, WRITE_IMAGE, Buffer.from(png).toString('base64'));
    },
    async writeText(window, text) {
      await run(window, WRITE_TEXT, text);
    },
  };
}
