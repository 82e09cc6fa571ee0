/**
 * Keeps a dialog of another program in front of our window, on desktops with X11. Otherwise, a click on the window
 * would hide the dialog, while the window is blocked until the dialog is answered.
 */
import { once } from 'node:events';
import { createConnection } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import type { RunProgram } from '../program.ts';

const LOOK_AGAIN_MS = 150;
const MOST_LOOKS = 30;

export interface DialogOwner {
  /** Call this after the program that shows the dialog has started. */
  attach(programName: string): Promise<void>;
}

/** Call this while our window is still the active one. */
export async function captureDialogOwner(run: RunProgram): Promise<DialogOwner | null> {
  const parent = await activeWindow(run);
  if (!parent) return null;
  return {
    async attach(programName) {
      for (let look = 0; look < MOST_LOOKS; look += 1) {
        await wait(LOOK_AGAIN_MS);
        const dialog = await activeWindow(run);
        if (!dialog || dialog === parent) continue;
        const owner = await run('xprop', ['-id', String(dialog), 'WM_CLASS']);
        if (owner?.output.includes(`"${programName}"`)) await setTransientFor(dialog, parent, await readCookie(run));
        return;
      }
    },
  };
}

async function activeWindow(run: RunProgram): Promise<number> {
  const active = await run('xprop', ['-root', '_NET_ACTIVE_WINDOW']);
  return Number(/0x[0-9a-f]+/.exec(active?.output ?? '')?.[0] ?? 0);
}

async function readCookie(run: RunProgram): Promise<Buffer> {
  const listed = await run('xauth', ['list', process.env.DISPLAY ?? '']);
  return Buffer.from(/MIT-MAGIC-COOKIE-1\s+([0-9a-f]+)/.exec(listed?.output ?? '')?.[1] ?? '', 'hex');
}

const AUTHORIZATION = 'MIT-MAGIC-COOKIE-1';
const CHANGE_PROPERTY = 18;
/** Predefined atoms, which have the same numbers on every X server. */
const ATOMS = { WINDOW: 33, WM_TRANSIENT_FOR: 68 };

/** `xprop` can also write this property, but with a type that window managers ignore. */
async function setTransientFor(window: number, parent: number, cookie: Buffer): Promise<void> {
  const display = /:(\d+)/.exec(process.env.DISPLAY ?? '')?.[1];
  if (display === undefined) return;
  const socket = createConnection(`/tmp/.X11-unix/X${display}`);
  try {
    await once(socket, 'connect');
    const name = cookie.length ? padded(Buffer.from(AUTHORIZATION)) : Buffer.alloc(0);
    const greeting = Buffer.alloc(12);
    greeting.write('l');
    greeting.writeUInt16LE(11, 2);
    greeting.writeUInt16LE(cookie.length ? AUTHORIZATION.length : 0, 6);
    greeting.writeUInt16LE(cookie.length, 8);
    socket.write(Buffer.concat([greeting, name, padded(cookie)]));
    const [welcome] = (await once(socket, 'data')) as [Buffer];
    if (welcome[0] !== 1) return;
    const words = [CHANGE_PROPERTY | (7 << 16), window, ATOMS.WM_TRANSIENT_FOR, ATOMS.WINDOW, 32, 1, parent];
    socket.end(Buffer.from(Uint32Array.from(words).buffer));
    await once(socket, 'close');
  } finally {
    socket.destroy();
  }
}

function padded(bytes: Buffer): Buffer {
  return Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)]);
}
