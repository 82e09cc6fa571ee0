import type { UndoEntry } from '../../../shared/board/editing/history.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { undoOrRedo } from '../keyboard/shortcuts.ts';

/** The merge keys of typing in texts and cells. */
const TYPING = /^(text|words):|:text$/;

/**
 * Undoes or repeats the last change of a setting of the open text, such as its font size. Returns false if the user has typed
 * since, because only the browser can undo single letters. `opened` was the newest step when the text was opened.
 */
export function undoSetting(canvas: BoardCanvasCore, event: KeyboardEvent, opened: UndoEntry | undefined): boolean {
  const command = undoOrRedo(event);
  if (!command) return false;
  const { editing, cells } = canvas.state.getState();
  const newest = canvas.board.history()[`${command}Entries`].at(-1);
  const isSetting = newest && newest !== opened && !TYPING.test(newest.mergeKey ?? '');
  if (!isSetting || newest.paths.some(([, id]) => id !== (editing ?? cells?.nodeId))) return false;
  canvas.board[command]();
  event.preventDefault();
  return true;
}
