// @vitest-environment jsdom
/**
 * Two people write at the end of the same text of a shared board. `TEST_SEEDS=1000` tries more orders of letters and updates.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { BOARD_ID, board as contentOf, node } from '../../../shared/board/testBoards.ts';
import { CanvasContext, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import type { PointerInput } from '../../board/gestures/pointerInput.ts';
import { RichText } from '../../board/text/RichText.tsx';
import { openTestWindow } from './testWindow.ts';

// Lets two editors in one page write into copies of the same document, on a simulated clock.
// `writeTogether` plans the letters of both, carries each window's updates to the other after a
// delay, and returns the windows still open once nothing is left to deliver. `write` stands in for
// the browser's own editing, which jsdom lacks. The tests then compare both texts and undo the
// steps of the first window one by one.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no layout.
Range.prototype.getBoundingClientRect = () => ({ height: 0 }) as DOMRect;

const SEEDS = Number(process.env.TEST_SEEDS ?? 40);
const WORDS = ['욕실 수전 교체', '주방 후드 변경'] as const;
const documentId = `board_collab_${crypto.randomUUID()}`;

/**
 * Hides the global `Text` in this module, which is why `write` has to ask for `globalThis.Text`.
 */
function Text({ id }: { id: string }) {
  const item = useCanvasState(({ scene }) => scene.byId.get(id));
  return item ? <RichText node={item.node} /> : null;
}

type Caret = [Node, number];

function openWindow(state: Uint8Array, clientID: number) {
  const { binding, board, canvas, outbox, receive } = openTestWindow(state, clientID);
  const frame = document.body.appendChild(document.createElement('div'));
  const root = createRoot(frame);
  const value = { canvas, pointerInput: {} as PointerInput };
  act(() =>
    root.render(
      <CanvasContext value={value}>
        <Text id="list" />
      </CanvasContext>,
    ),
  );
  let caret: Caret | null = null;
  /** The document has only one selection, but each window needs its own. */
  function inWindow(run: () => void): void {
    // Put back this window's caret, since the other window may have moved the shared selection. It
    // is saved again only after `act`, when React has updated the page.
    if (caret) getSelection()?.collapse(...caret);
    act(run);
    const { focusNode, focusOffset } = getSelection() as Selection;
    caret = focusNode && [focusNode, focusOffset];
  }
  const editor = () => frame.querySelector('[role=textbox]') as HTMLElement;
  return {
    outbox,
    text: () => String(binding.snapshot.nodes.find(({ id }) => id === 'list')?.data.textHtml),
    open() {
      inWindow(() => canvas.editText('list'));
      // A separate step, because the editor can only be selected once the previous step has been
      // rendered. Collapsing then leaves the caret behind the last letter.
      inWindow(() => getSelection()?.selectAllChildren(editor()));
      inWindow(() => getSelection()?.collapseToEnd());
    },
    type: (letter: string) =>
      inWindow(() => {
        // The page changes before the event, as in a browser, so that a listener finds the new
        // text.
        write(editor(), letter);
        editor().dispatchEvent(new Event('input', { bubbles: true }));
      }),
    receive: (update: Uint8Array) => inWindow(() => receive(update)),
    leave: () => inWindow(() => canvas.editText(null)),
    undo: () => {
      let outcome: ReturnType<typeof board.undo> = null;
      inWindow(() => {
        outcome = board.undo();
      });
      // TypeScript doesn't see the assignment inside the callback and would take the value for
      // null.
      return outcome as ReturnType<typeof board.undo>;
    },
    // A step before the writing, which shows how far undo has gone. The client id in its name
    // tells the nodes of the two windows apart.
    addEarlier: () => void board.edit([{ type: 'nodes.add', nodes: [node(`earlier${clientID}`)] }]),
    hasEarlier: () => binding.snapshot.nodes.some(({ id }) => id === `earlier${clientID}`),
    close: () => {
      act(() => root.unmount());
      frame.remove();
    },
  };
}

/** Changes the text at the caret like the browser. */
function write(editor: HTMLElement, letter: string): void {
  const range = getSelection()!.getRangeAt(0);
  const { startContainer: place, startOffset: offset } = range;
  if (letter === '\n') {
    const block = (place instanceof Element ? place : place.parentElement)!.closest('div')!;
    // Everything from the caret to the end of the block moves to the new line.
    range.setEnd(block, block.childNodes.length);
    const line = document.createElement('div');
    line.append(range.extractContents());
    // Extracting at the end of a text leaves an empty text node, which this removes.
    line.normalize();
    // An empty line needs a `br` to hold the caret. So does one that begins with an element,
    // because the rest may consist of further lines, and the new line itself would have no place.
    if (!line.textContent || line.firstChild instanceof HTMLElement) line.prepend(document.createElement('br'));
    // The first line can stand directly in the editor, without a `div` of its own. The new line
    // then goes into the editor, not after it.
    if (block === editor) editor.append(line);
    else block.after(line);
    getSelection()?.collapse(line, 0);
  } else if (place instanceof globalThis.Text) {
    place.insertData(offset, letter);
    getSelection()?.collapse(place, offset + 1);
  } else {
    const words = document.createTextNode(letter);
    const next = place.childNodes[offset];
    // After a new line, the caret is at 0 in front of the `br`, and the first letter takes its
    // place. Without a next node, `insertBefore` with null appends.
    if (next?.nodeName === 'BR') next.replaceWith(words);
    else place.insertBefore(words, next ?? null);
    getSelection()?.collapse(words, 1);
  }
}

/**
 * Splits at each tag and drops empty parts: `구매 목록<div>욕실</div>` gives two lines, and lines
 * without text are not seen.
 */
const linesOf = (html: string) => html.split(/<[^>]*>/).filter(Boolean);

/** Both start with `start`, a new line or a space. Each window receives the letters of the other one later. */
function writeTogether(seed: number, start: string) {
  const random = seededRandom(`writers ${seed}`);
  const content = contentOf({ nodes: [node('list', { data: { textHtml: '구매 목록' } })] });
  const document = createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content });
  const state = Y.encodeStateAsUpdate(document);
  // Yjs keeps the value of the larger client id.
  const [first, second] = random() < 0.5 ? [1, 2] : [2, 1];
  const windows = [openWindow(state, first), openWindow(state, second)] as const;
  const latency = pickFrom([20, 100, 400, 1000], random);
  const queue: { at: number; run: () => void }[] = [];
  const arrivals = [0, 0];
  const send = (now: number) => {
    for (const [index, { outbox }] of windows.entries()) {
      // Emptying the outbox ensures that each update is sent once. With two windows, `1 - index`
      // is the other one.
      const [updates, other] = [outbox.splice(0), 1 - index];
      if (!updates.length) continue;
      // A connection keeps the order of the updates.
      const at = Math.max((arrivals[other] ?? 0) + 1, now + latency * (0.5 + random()));
      arrivals[other] = at;
      queue.push({ at, run: () => windows[other]?.receive(Y.mergeUpdates(updates)) });
    }
  };
  for (const [index, window] of windows.entries()) {
    // Must come before the writing, so that it is the earliest step that undo can reach.
    window.addEarlier();
    window.open();
    // Late enough for the added nodes to arrive first: at the highest latency of 1000, they take
    // up to 1500. The second person starts up to 600 later than the first.
    let at = 2000 + index * random() * 600;
    for (const letter of start + WORDS[index]) {
      at += 180 + random() * 80;
      queue.push({ at, run: () => window.type(letter) });
    }
  }
  // Sends the added nodes now. Otherwise, they would only leave after the first letter.
  send(0);
  while (queue.length) {
    queue.sort((a, b) => a.at - b.at);
    const next = queue.shift();
    next?.run();
    send(next?.at ?? 0);
  }
  // Both keep editing until the last update has arrived, so every merge happens in an open editor.
  for (const window of windows) window.leave();
  return windows;
}

const seeds = Array.from({ length: SEEDS }, (_, index) => index + 1);

it('keeps the new lines of two people apart, and undoes only those of one', () => {
  for (const seed of seeds) {
    const windows = writeTogether(seed, '\n');
    const [window, other] = windows;
    // Sorted, because either of the two new lines may come first.
    expect(
      linesOf(window.text())
        .map((line) => line.trim())
        .sort(),
      `seed ${seed}`,
    ).toEqual(['구매 목록', ...WORDS].sort());
    expect(other.text()).toBe(window.text());
    // `욕` is the first letter that this window wrote and occurs nowhere else, so it disappears
    // last. Until then, no undo may reach the step before the writing.
    while (window.text().includes('욕')) {
      window.undo();
      expect(window.hasEarlier(), `seed ${seed}`).toBe(true);
    }
    // The line of the other person has to survive all of this.
    expect(linesOf(window.text()), `seed ${seed}`).toEqual(['구매 목록', WORDS[1]]);
    for (const each of windows) each.close();
  }
});

it('keeps words together that two people add to the same line, and reports what can not be undone', () => {
  for (const seed of seeds) {
    const windows = writeTogether(seed, ' ');
    const [window, other] = windows;
    // Either may come first, but the letters must not be mixed.
    for (const words of WORDS) expect(window.text(), `seed ${seed}`).toContain(words);
    expect(other.text()).toBe(window.text());
    while (window.hasEarlier()) {
      const before = window.text();
      const outcome = window.undo();
      const isReported = outcome?.ok && outcome.skipped?.length;
      // Each undo has to do something noticeable: remove the added node, change the text, or
      // report what it skipped. An empty list of skipped changes doesn't count as a report.
      expect(!window.hasEarlier() || window.text() !== before || isReported, `seed ${seed}`).toBeTruthy();
    }
    for (const each of windows) each.close();
  }
});
