// @vitest-environment jsdom
/** Several people fill a table of a shared board at once, letter by letter. `TEST_SEEDS=1000` tries more delays. */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import * as Y from 'yjs';
import { pickFrom, seededRandom } from '../../../../tests/support/seededRandom.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { createTableNode } from '../../../shared/board/nodes/nodeFactories.ts';
import { normalizeTable, type TableSelection } from '../../../shared/board/table/tableModel.ts';
import { BOARD_ID, board as contentOf } from '../../../shared/board/testBoards.ts';
import { CanvasContext, useCanvasState } from '../../board/canvas/CanvasContext.ts';
import { tableView } from '../../board/nodes/table/TableNode.tsx';
import { tableOfNode } from '../../board/nodes/table/tableOfNode.ts';
import { openTestWindow } from './testWindow.ts';

// Plays several windows against each other in one process, with a queue sorted by simulated time
// instead of real timers. `fillTogether` opens one window for each person from the same document
// state, plans all keystrokes, and passes on what the windows put into their outboxes until the
// queue is empty. `tablesOf` repeats this for each seed and requires equal tables in all windows.
// The tests then compare that table with the words that were typed.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no layout, so rows don't have to grow.
vi.stubGlobal('requestAnimationFrame', () => 0);

const SEEDS = Number(process.env.TEST_SEEDS ?? 5);
/**
 * To repeat a single failing run, start at its seed: `TEST_SEED=37 TEST_SEEDS=1` runs seed 37
 * only.
 */
const FIRST_SEED = Number(process.env.TEST_SEED ?? 1);
/**
 * The three lists belong together by index: the first entries form the row `마루|거실|12000`.
 */
const ITEMS = ['마루', '조명', '도배', '타일', '커튼'];
const ROOMS = ['거실', '욕실', '침실', '현관', '주방'];
const PRICES = ['12000', '35000', '8000', '70000', '41000'];
const documentId = `board_collab_${crypto.randomUUID()}`;

function Table() {
  const item = useCanvasState(({ scene }) => scene.byId.get('table'));
  return item ? <tableView.View node={item.node} size={item} /> : null;
}

/**
 * Both ids come from the seed. Yjs would otherwise choose random client ids, and a failing seed
 * could not be repeated.
 */
function openWindow(state: Uint8Array, [clientID = 0, repairID = 0]: readonly number[]) {
  const { binding, canvas, outbox, receive } = openTestWindow(state, clientID);
  binding.validationDoc.clientID = repairID;
  const frame = document.body.appendChild(document.createElement('div'));
  const root = createRoot(frame);
  act(() =>
    root.render(
      <CanvasContext value={{ canvas } as never}>
        <Table />
      </CanvasContext>,
    ),
  );
  // The syllable in progress: its field, and the position where it begins. It stays until the next
  // syllable, Enter, closing, or a stroke in another field.
  let composition: { field: HTMLTextAreaElement; start: number } | null = null;
  const notify = (field: HTMLTextAreaElement, type: string) =>
    act(() => void field.dispatchEvent(new CompositionEvent(type, { bubbles: true })));
  function endComposition(): void {
    const ended = composition;
    composition = null;
    // A field that has left the page gets no event, because the event could no longer bubble to
    // the React root.
    if (ended?.field.isConnected) notify(ended.field, 'compositionend');
  }
  return {
    outbox,
    canvas,
    // Reads the content of the canvas, not the page. With 3 columns, the cells 3 to 5 become the
    // second line.
    lines() {
      const { cells = [], columns = 1 } = tableOfNode(canvas.content().nodes[0] as never) ?? {};
      const texts = cells.map((cell) => cell?.text ?? '');
      return Array.from({ length: texts.length / columns }, (_, row) =>
        texts.slice(row * columns, (row + 1) * columns).join('|'),
      );
    },
    select: (cell: Partial<TableSelection>) => act(() => canvas.selectCells('table', cell)),
    /** `isNew` starts the next syllable. Otherwise, the text replaces the syllable that is being composed. */
    type({ text, isNew }: Stroke) {
      if (isNew) endComposition();
      const field = frame.querySelector('textarea');
      // Without an open field, the stroke is lost, like a key that nothing listens to.
      if (!field) return;
      if (composition?.field !== field) {
        composition = { field, start: field.selectionStart };
        notify(field, 'compositionstart');
      }
      const { start } = composition;
      // Replaces from the beginning of the syllable to the caret. For `마루`, `ㅁ` is replaced by `마`
      // at 0. The next syllable starts at 1, so `마ㄹ` becomes `마루`.
      const next = field.value.slice(0, start) + text + field.value.slice(field.selectionEnd);
      act(() => {
        // React tracks the value through a setter on the element itself. Assigning `field.value`
        // would make it ignore the input event as no change, so call the setter of the prototype.
        Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(field, next);
        // Setting the value moves the caret to the end, which is wrong if text follows the
        // syllable.
        field.setSelectionRange(start + text.length, start + text.length);
        field.dispatchEvent(new Event('input', { bubbles: true }));
      });
    },
    pressEnter() {
      // The syllable has to be finished first, so that Enter arrives as a key of its own and not
      // in the middle of a composition.
      endComposition();
      const field = frame.querySelector('textarea');
      act(() => void field?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
    },
    receive: (update: Uint8Array) => act(() => receive(update)),
    close: () => {
      endComposition();
      act(() => root.unmount());
      frame.remove();
    },
  };
}

interface Stroke {
  text: string;
  isNew: boolean;
}

/**
 * The 19 initial consonants in the order of Unicode, so that a syllable's number divided by 588
 * gives the index.
 */
const CONSONANTS = 'ㄱㄲㄴㄷㄸㄹㅁㅂㅃㅅㅆㅇㅈㅉㅊㅋㅌㅍㅎ';

/** Returns what the input method shows after each key. */
function strokesOf(word: string): Stroke[] {
  return [...word].flatMap((letter) => {
    const syllable = letter.charCodeAt(0) - 0xac00;
    // Digits come before the Hangul syllables in Unicode and take a single stroke.
    if (syllable < 0) return [{ text: letter, isNew: true }];
    // Removes the final consonant, since 28 syllables in a row differ only in it. `명` has the
    // number 3717, and 3717 % 28 is 21, which leads to `며`.
    const open = String.fromCharCode(0xac00 + syllable - (syllable % 28));
    // `명` gives `ㅁ`, `며`, `명`. `루` has no final consonant, so the set drops the repeated stage and
    // leaves `ㄹ`, `루`.
    const stages = new Set([CONSONANTS[Math.floor(syllable / 588)] ?? '', open, letter]);
    return [...stages].map((text, index) => ({ text, isNew: index === 0 }));
  });
}

interface Person {
  /** The cell that is selected at the beginning. */
  cell: Partial<TableSelection>;
  /**
   * Typed one after the other, each followed by Enter.
   */
  words: readonly string[];
}

function fillTogether(seed: number, lines: readonly string[], people: readonly Person[]) {
  // Client ids, latency and typing times all draw from this one generator, so adding or moving a
  // call changes what every seed plays.
  const random = seededRandom(`tables ${seed}`);
  const cells = lines.flatMap((line) => line.split('|').map((text) => ({ text })));
  // All lines need the same number of cells, because the number of columns is their average.
  const table = normalizeTable({ rows: lines.length, columns: cells.length / lines.length, cells });
  const content = contentOf({ nodes: [{ ...createTableNode({ table }), id: 'table' }] });
  const state = Y.encodeStateAsUpdate(createBoardCollaborationDocument({ boardId: BOARD_ID, documentId, content }));
  // Yjs keeps the value of the larger client id.
  const newId = () => 1 + Math.floor(random() * 1e9);
  const windows = people.map(() => openWindow(state, [newId(), newId()]));
  const latency = pickFrom([20, 100, 400, 1000], random);
  const queue: { at: number; run: () => void }[] = [];
  const arrivals = new Map<unknown, number>();
  /** A connection keeps the order of the updates. */
  const deliver = (now: number, connection: unknown, run: (at: number) => void) => {
    // An update that would overtake an earlier one on the same connection waits: if the last one
    // arrives at 510 and this one is due at 480, it arrives at 511.
    const at = Math.max((arrivals.get(connection) ?? 0) + 1, now + (latency / 2) * random());
    arrivals.set(connection, at);
    queue.push({ at, run: () => run(at) });
  };
  for (const [index, { cell, words }] of people.entries()) {
    const window = windows[index];
    // Happens at once, before any stroke is run, so each window starts with its own cell selected.
    window?.select(cell);
    let at = random() * 900;
    for (const word of words) {
      for (const stroke of strokesOf(word)) {
        at += 60 + random() * 240;
        queue.push({ at, run: () => window?.type(stroke) });
      }
      at += 100 + random() * 300;
      queue.push({ at, run: () => window?.pressEnter() });
      at += random() * 1000;
    }
  }
  while (queue.length) {
    // Sort again in each round, because running a step can add deliveries between strokes that are
    // already planned.
    queue.sort((a, b) => a.at - b.at);
    const next = queue.shift();
    next?.run();
    // Look at every window, not only the one that has just acted, so that anything written while
    // receiving is sent too.
    for (const window of windows) {
      const updates = window.outbox.splice(0);
      if (!updates.length) continue;
      const update = Y.mergeUpdates(updates);
      // The way has two parts, to the server and from there to each other window. The outbox
      // stands for the first connection and the receiving window for the second. `splice` keeps
      // the array itself, so it remains usable as a key.
      deliver(next?.at ?? 0, window.outbox, (at) => {
        for (const other of windows) if (other !== window) deliver(at, other, () => other.receive(update));
      });
    }
  }
  // Read before closing, because closing still ends a composition and could change the text.
  const shown = windows.map((window) => window.lines());
  for (const window of windows) window.close();
  return shown;
}

const COLUMNS = [ITEMS, ROOMS, PRICES] as const;
/**
 * Three rows for five words, so the table has to grow while people type.
 */
const EMPTY = ['||', '||', '||'];
const FILLED = ['품목|공간|가격', '문|거실|5'];

/** Returns the table on all screens, which must be the same. */
function* tablesOf(lines: readonly string[], people: readonly Person[]): Generator<[seed: number, lines: string[]]> {
  for (let seed = FIRST_SEED; seed < FIRST_SEED + SEEDS; seed += 1) {
    const [first = [], ...others] = fillTogether(seed, lines, people);
    // Compares the windows with each other before a test looks at the content, so a difference
    // between screens is reported as such.
    for (const shown of others) expect(shown, `seed ${seed}`).toEqual(first);
    yield [seed, first];
  }
}

it.each([
  { name: 'two people fill their own columns', before: [], start: EMPTY, people: 2 },
  { name: 'three people fill their own columns', before: [], start: EMPTY, people: 3 },
  { name: 'three people write below other rows', before: FILLED, start: [...FILLED, '||'], people: 3 },
])('keeps every text in its row if $name', ({ before, start, people }) => {
  const columns = COLUMNS.slice(0, people);
  // Everyone begins in the first row below the existing ones, each in a different column.
  const cells = columns.map((words, column) => ({ cell: { row: before.length, column }, words }));
  // Columns that nobody fills stay empty: with two people, the first row is `마루|거실|`.
  const written = ITEMS.map((_, row) => COLUMNS.map((words) => (columns.includes(words) ? words[row] : '')).join('|'));
  for (const [seed, lines] of tablesOf(start, cells)) {
    expect(
      lines.filter((line) => line !== '||'),
      `seed ${seed}`,
    ).toEqual([...before, ...written]);
  }
});

it('replaces no text if two people add items in the same column', () => {
  const people = [ITEMS, ROOMS].map((words) => ({ cell: { row: 1, mode: 'entered' } as const, words }));
  for (const [seed, lines] of tablesOf(FILLED, people)) {
    // If both begin in the same cell at the same moment, their letters are mixed.
    const letters = lines.slice(FILLED.length).join('');
    const countOf = (text: string, letter: string) => text.split(letter).length - 1;
    const written = [...ITEMS, ...ROOMS].join('');
    // Counts instead of searching, because letters repeat: `실` occurs three times in the rooms, so
    // finding it twice means that one is lost. Order is not checked.
    const lost = [...written].filter((letter) => countOf(letters, letter) < countOf(written, letter));
    expect(lost, `seed ${seed}: ${lines.join()}`).toEqual([]);
  }
});
