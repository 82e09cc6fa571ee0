/*
 * Checks the parsers for the messages, then runs the board's embed and the editor's hook against
 * each other in one process. `connect` joins two event emitters crosswise, so that a message sent
 * by one side reaches the other before `send` returns. The tests then act as the user or the
 * system: they attach the editor window, move its area, minimize or close the board, or cut the
 * pipe. They read the outcome from `state`, which the fake window changes, and from `sent`.
 * Attaching comes first, except where a missing window is the point.
 */
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AppWindow } from '../../../../desktop/contract.ts';
import { createBoardEmbed } from './boardEmbed.ts';
import { type EditorHooks, type EditorWindow, EMBED_HOOK, setupEditorEmbed } from './editorEmbed.ts';
import { ownerFromArgv, readAreaRect, readBounds } from './embedMessages.ts';

const OWNER = 4711;
const AREA = { x: 10.4, y: 20, width: 300, height: 200 };

// Fake timers must be on before `connect`, so that timers started there can be run forward instead
// of waited for.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The first argument with the prefix decides: in the last case it is empty, and the valid one
// after it isn't used. A leading zero and 17 digits are refused too.
test.for([
  [['--tarvexbrd-office-owner=4711'], 4711],
  [['--tarvexbrd-office-owner=04711'], null],
  [['--tarvexbrd-office-owner=12345678901234567'], null],
  [['--tarvexbrd-office-owner=', '--tarvexbrd-office-owner=1'], null],
] as const)('reads from %s the owner window %s', ([argv, owner]) => {
  expect(ownerFromArgv(argv)).toBe(owner);
});

test('refuses invalid areas and bounds', () => {
  expect(readBounds({ x: 0.5, y: 0, width: 1, height: 1 })).toBeNull();
  expect(readBounds({ x: 100_001, y: 0, width: 1, height: 1 })).toBeNull();
  // A width below 1 is a valid request to hide the editor, so the result is null. NaN is no usable
  // number and gives undefined.
  expect(readAreaRect({ ...AREA, width: 0.5 }), 'hides').toBeNull();
  expect(readAreaRect({ ...AREA, x: Number.NaN }), 'malformed').toBeUndefined();
});

/** Connects both ends of the pipe, with a board window and the hook for the editor. */
async function connect({ asks = false, agrees = async () => true, canOwn = true } = {}) {
  const [toEditor, toBoard] = [new EventEmitter(), new EventEmitter()];
  // Holds two kinds of entries in order: messages from the board as objects, and words for the
  // editor's page as pairs of channel and word.
  const sent: unknown[] = [];
  const child = Object.assign(toBoard, {
    connected: true,
    send(message: unknown) {
      sent.push(message);
      toEditor.emit('message', message);
    },
  });
  const events = new EventEmitter();
  // Page events, window events and changes of the window share one emitter, so the event names
  // must stay distinct.
  const on = (event: string, listener: () => void) => {
    events.on(event, listener);
    return () => void events.off(event, listener);
  };
  const ownerWindow = { destroyed: false, visible: true, minimized: false, page: { on }, once: on };
  const embed = createBoardEmbed({
    child,
    ownerWindow: ownerWindow as unknown as AppWindow,
    windowCalls: {
      windowHandle: async () => OWNER,
      contentBounds: () => ({ x: 100, y: 50, width: 1000, height: 800 }),
      zoomFactor: () => 1.25,
      onChanged: (_, listener) => on('changed', listener),
    },
  });

  const target: { [EMBED_HOOK]?: { attach(window: EditorWindow, hooks: EditorHooks): void } } = {};
  const isSet = await setupEditorEmbed({
    kind: 'docs',
    argv: [`--tarvexbrd-office-owner=${OWNER}`],
    processRef: Object.assign(toEditor, { send: (message: unknown) => toBoard.emit('message', message) }),
    platform: 'win32',
    readBundle: () => `const hook = globalThis.${EMBED_HOOK};`,
    native: { isWindow: async () => !ownerWindow.destroyed, setOwner: async (_, owner) => (canOwn ? owner : 0) },
    target,
  });
  const state = { visible: false, destroyed: false, released: false, bounds: null as unknown };
  // `visible` and `destroyed` are getters because plain properties would keep the values from the
  // creation of this object.
  const window: EditorWindow = {
    get visible() {
      return state.visible;
    },
    get destroyed() {
      return state.destroyed;
    },
    handle: 99,
    removeMenu() {},
    onClose() {},
    setBounds: (bounds) => Object.assign(state, { bounds }),
    resizeAndCenter() {},
    show: () => Object.assign(state, { visible: true }),
    hide: () => Object.assign(state, { visible: false }),
    focus() {},
    // The editor's process ends with its window, so the board sees the exit of its child.
    destroy() {
      state.destroyed = true;
      child.emit('exit');
    },
    release: () => Object.assign(state, { released: true }),
    send: (channel, word) => sent.push([channel, word]),
  };
  return {
    embed,
    isSet,
    sent,
    state,
    // Does nothing if the setup left no hook in `target`.
    attach: () => target[EMBED_HOOK]?.attach(window, { requestClose: agrees, needsPrompt: () => asks }),
    minimize() {
      // The flag is set before the event, because `emit` calls the listeners at once and they may
      // read it.
      ownerWindow.minimized = true;
      events.emit('changed');
    },
    disconnect: () => toEditor.emit('disconnect'),
    closeBoard() {
      ownerWindow.destroyed = true;
      events.emit('closed');
    },
  };
}

test('keeps the editor over its area of the board, and hides it with the board', async () => {
  const { embed, attach, isSet, state, sent, minimize } = await connect();
  expect(isSet).toBe(true);
  attach();
  expect(await embed.ready).toBe(true);
  embed.setRect(AREA);
  // The area is scaled by 1.25 and moved by the content's corner: x = 100 + 10.4 × 1.25 = 113, y =
  // 50 + 20 × 1.25 = 75, width = 300 × 1.25 = 375.
  expect(state).toMatchObject({ visible: true, bounds: { x: 113, y: 75, width: 375, height: 250 } });
  expect(embed.command('exportPdf')).toBe(true);
  expect(sent.at(-1)).toEqual(['menu:command', 'export-pdf']);
  minimize();
  expect(state.visible).toBe(false);
});

test('closes only if the user agrees, and moves a document that stays open to a separate window', async () => {
  // Two questions are refused. A further one would be agreed to, because the list is empty by
  // then.
  const answers = [false, false];
  const { embed, attach, state, closeBoard } = await connect({
    asks: true,
    agrees: async () => answers.shift() ?? true,
  });
  attach();
  embed.setRect(AREA);
  const closing = embed.close();
  // `toBe` compares identity: a second call must return the pending promise itself, not start
  // another request.
  expect(embed.close(), 'one question at a time').toBe(closing);
  expect(await closing).toBe(false);
  closeBoard();
  // With fake timers, `waitFor` moves the clock forward between its checks.
  await vi.waitFor(() => expect(embed.detached).toBe(true));
  expect(state).toMatchObject({ released: true, destroyed: false });
  expect([await embed.close(), embed.command('save')]).toEqual([false, false]);
});

test.for([
  ['Windows refuses it', { canOwn: false }, () => {}],
  ['the program ends meanwhile', {}, (disconnect: () => void) => disconnect()],
] as const)('opens a separate window if the editor can’t be placed because %s', async ([_case, options, change]) => {
  const { attach, disconnect, state } = await connect(options);
  attach();
  // Runs without waiting after `attach`, so the promises of the native calls are still pending
  // when the pipe is cut.
  change(disconnect);
  await vi.waitFor(() => expect(state).toMatchObject({ released: true, visible: true, destroyed: false }));
});

test('gives up if an editor never shows its window', async () => {
  const { embed, sent } = await connect();
  // `attach` is never called, so the time limit alone settles `ready`.
  vi.advanceTimersByTime(30_000);
  expect(await embed.ready).toBe(false);
  expect(sent).toEqual([{ type: 'close' }]);
});
