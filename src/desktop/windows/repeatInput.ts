/** Sends keys, text and clicks to a page as if the user had just made them, so that the page can't tell the difference. */
import type { PageInput } from '../contract.ts';
import type { CommandParameters, Session } from '../protocol.ts';

type KeyEvent = CommandParameters<'Input.dispatchKeyEvent'>;

export async function repeatInput(session: Pick<Session, 'send'>, input: PageInput): Promise<void> {
  if (input.type === 'key') {
    const { key, code, keyCode, modifiers } = input;
    const event = { key, code, modifiers, windowsVirtualKeyCode: keyCode } satisfies Partial<KeyEvent>;
    const text = textOf(input);
    await session.send('Input.dispatchKeyEvent', { ...event, type: text ? 'keyDown' : 'rawKeyDown', text });
    await session.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' });
  } else {
    const { x, y, clickCount, modifiers, path = [] } = input;
    const event = { x, y, clickCount, modifiers, button: 'left' } as const;
    await session.send('Input.dispatchMouseEvent', { ...event, type: 'mouseMoved', button: 'none' });
    await session.send('Input.dispatchMouseEvent', { ...event, type: 'mousePressed' });
    for (const place of path) {
      await session.send('Input.dispatchMouseEvent', { ...event, ...place, type: 'mouseMoved', buttons: 1 });
    }
    await session.send('Input.dispatchMouseEvent', { ...event, ...path.at(-1), type: 'mouseReleased' });
  }
}

/** Keys with Alt, Ctrl or Meta are shortcuts and type nothing. */
function textOf({ key, modifiers }: { key: string; modifiers: number }): string {
  const isShortcut = (modifiers & ~SHIFT) !== 0;
  if (isShortcut) return '';
  return key === 'Enter' ? '\r' : [...key].length === 1 ? key : '';
}

const SHIFT = 8;
