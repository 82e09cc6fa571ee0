/** Tables on boards and in pages. */
import { seededRandom } from '../seededRandom.ts';
import type { TypingDesk } from './desk.ts';
import { runTyping, type TypingOptions } from './run.ts';
import { boardTable, pageTable, type TableDocument } from './tableDocuments.ts';
import {
  applyAction,
  type Cells,
  cellsOf,
  chooseAction,
  startTable,
  type TableAction,
  type TableState,
} from './tableModel.ts';
import { createTypist, type Stroke } from './typist.ts';

type TypeIn = (desk: TypingDesk, options: TypingOptions) => Promise<string[]>;

/**
 * `isInText` is false here and true for pages. It decides how a click opens a cell and is also
 * passed to the model, so both sides must get the same value.
 */
export const typeInBoardTables: TypeIn = (desk, options) => run(desk, options, boardTable(desk), false);
export const typeInPageTables: TypeIn = (desk, options) => run(desk, options, pageTable(desk), true);

async function run(
  { page }: TypingDesk,
  options: TypingOptions,
  place: TableDocument,
  isInText: boolean,
): Promise<string[]> {
  // The pauses get a generator of their own, keyed by the seed with `/pauses` added, so they are
  // set by the seed of the run.
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));

  // Turns an action into strokes. `perform` handles pasting and leaving itself, so those never
  // arrive here.
  async function strokesOf(action: TableAction, { open }: TableState): Promise<readonly Stroke[]> {
    if ('type' in action) return [{ text: action.type }];
    if ('press' in action) return [action.press];
    if ('undo' in action) {
      // All undos come before the redos: `{ undo: 2, redo: 1 }` gives Control+z, Control+z,
      // Control+Shift+z.
      return [...Array<string>(action.undo).fill('Control+z'), ...Array<string>(action.redo).fill('Control+Shift+z')];
    }
    if (!('click' in action)) return [];
    if (action.click === 'beside') return [{ at: await place.beside() }];
    const at = await place.pointOf(...action.click);
    // The first click ends the selection of the table, or the second one would already open the cell.
    return open || isInText ? [{ at }] : [{ at: await place.beside() }, { at, count: 2 }];
  }

  return runTyping<TableState, TableAction>(
    {
      open: async () => startTable(await place.create()),
      choose: (state, random) => chooseAction(state, random, isInText),
      apply: (state, action) => applyAction(state, action, isInText),
      async perform(action, state) {
        // Pressing Control alone types nothing, but as a key stroke it makes the typist finish a
        // syllable still in composition. Otherwise the pasted cells would arrive in the middle of
        // it.
        if ('paste' in action) {
          await typist.send(['Control']);
          await pasteCells(page, action);
        } else if ('leaveAfter' in action) {
          // No key follows the text, so a Korean syllable at its end can still be in composition
          // when the table is left.
          await typist.send([{ text: action.leaveAfter }]);
          await place.leaveAndReturn();
        } else await typist.send(await strokesOf(action, state));
      },
      contentOf: cellsOf,
      readScreen: place.readScreen,
      readStored: place.readStored,
    },
    options,
  );
}

/** Sends the same event as after a copy in a spreadsheet or a text editor. */
function pasteCells(page: TypingDesk['page'], { paste, as }: { paste: Cells; as: string }): Promise<void> {
  const html = paste.map((line) => `<tr>${line.map((text) => `<td>${text}</td>`).join('')}</tr>`).join('');
  // Every row ends with a line break, also the last: two rows of two cells give `a\tb\nc\td\n`.
  const text = paste.map((line) => `${line.join('\t')}\n`).join('');
  const formats = { 'text/plain': text, ...(as === 'text/html' && { 'text/html': `<table>${html}</table>` }) };
  // The callback runs in the browser and can't see variables of this function, so the formats are
  // passed as an argument.
  return page.evaluate((contents) => {
    const clipboardData = new DataTransfer();
    for (const [type, content] of Object.entries(contents)) clipboardData.setData(type, content);
    // An event made by a script inserts nothing by itself. Only the listeners of the page can act
    // on it.
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(event);
  }, formats);
}
