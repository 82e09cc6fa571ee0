/** The schedule of a project: names, people, dates and durations of its tasks. */

import { normalizeBoardPlanning } from '../../../src/shared/pages/planning/boardPlanning.ts';
import type { PlanningTask } from '../../../src/shared/pages/planning/planningTask.ts';
import { taskDays } from '../../../src/shared/pages/planning/taskSchedule.ts';
import { dateKeyOf } from '../../../src/shared/records/dateKeys.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import { createProject, openAddress, type TypingDesk } from './desk.ts';
import { change, type History, startHistory, undoAndRedo } from './history.ts';
import { runTyping, type TypingEditor, type TypingOptions } from './run.ts';
import { fieldWith, insertText, isTextKey, pressTextKey, TEXT_KEYS, type TextField } from './textField.ts';
import { createTypist, type Stroke } from './typist.ts';

type Task = Pick<PlanningTask, 'text' | 'assignee' | 'start' | 'duration'>;

/** `new` is the field below the tasks, which adds one with each Enter. */
type FieldKind = 'new' | 'name' | 'assignee' | 'days';

/**
 * The text of the `new` field outlives the field itself: leaving it copies the text to `newName`,
 * and opening it again shows that. `row` has no meaning for this kind. `isTyped` tells whether the
 * text was changed since the field was opened or last accepted, which decides who handles an undo.
 */
interface State {
  history: History<readonly Task[]>;
  field: { kind: FieldKind; row: number; text: TextField; isTyped: boolean } | null;
  newName: string;
}

type Action =
  | { edit: FieldKind; row: number }
  | { type: string }
  | { press: string }
  | { setDate: string; row: number }
  | { remove: number }
  | { showCalendar: true };

/**
 * Of these, only 7 and 12 can make a valid duration by themselves, and the leading space of the
 * last one shows whether names are trimmed.
 */
const WORDS = ['철거', '목공 2차', 'Tiles', '7', '12', ' A'] as const;
const KEYS = ['Enter', 'Enter', 'Tab', 'Escape', 'Control+z', 'Control+z', 'Control+Shift+z', ...TEXT_KEYS] as const;
const DAYS = ['2027-03-12', '2027-04-05', '2026-12-31'] as const;
const KINDS = ['new', 'new', 'name', 'assignee', 'days'] as const;
const MISSING_MS = 5_000;
const NEW_TASK_DAYS = 3;

/**
 * Typing and keys act on the open field. The other actions are clicks elsewhere, so they first
 * accept the open text through `leaveField` and then build on that result.
 */
function apply(state: State, action: Action): State | null {
  const { field, history } = state;
  if ('type' in action) {
    return field && { ...state, field: { ...field, text: insertText(field.text, action.type), isTyped: true } };
  }
  if ('press' in action) return press(state, action.press);
  const left = leaveField(state);
  if ('showCalendar' in action) return left;
  const row = 'remove' in action ? action.remove : action.row;
  // The row is looked up before the field is left. That is sound because `leaveField` may change a
  // task but never adds or removes one.
  const task = history.now[row];
  if ('edit' in action) {
    const isSame = field?.kind === action.edit && (action.edit === 'new' || field.row === row);
    if (isSame || !(task || action.edit === 'new')) return null;
    // The text comes from `left`, not from `state`, so that a field shows what was accepted a
    // moment ago.
    return { ...left, field: { kind: action.edit, row, text: openedText(left, action), isTyped: false } };
  }
  // While the name is edited, there is nothing else to click in its place.
  if (!task || (field?.kind === 'name' && field.row === row)) return null;
  // Taken from `left`, or the text accepted by this very click would be lost from the expected
  // content.
  const tasks = left.history.now;
  const next = 'remove' in action ? tasks.toSpliced(row, 1) : withTask(tasks, row, { start: action.setDate });
  return { ...left, history: change(left.history, next) };
}

/**
 * The order of the checks matters. Undo and redo come first, then keys that work inside the text,
 * then Escape and Tab, so that only Enter remains for the last part.
 */
function press(state: State, key: string): State | null {
  const { field, history } = state;
  if (key === 'Control+z' || key === 'Control+Shift+z') {
    // A field with new text has undo steps of its own.
    if (field?.isTyped || (field?.kind === 'new' && state.newName)) return null;
    // An untouched name has nothing to undo, so the key is sent and must change nothing. Null
    // would mean that it isn't sent at all.
    if (field?.kind === 'name') return key === 'Control+z' ? state : null;
    const moved = key === 'Control+z' ? undoAndRedo(history, { undo: 1, redo: 0 }) : redo(history);
    if (!moved) return null;
    const next = { ...state, history: moved };
    if (!field || field.kind === 'new') return next;
    // With the same number of tasks, the field stays open and shows the text of the restored task.
    // If undo takes back an added task, say from 3 tasks to 2, the rows no longer match and the
    // field closes.
    const isLeft = moved.now.length === history.now.length;
    return {
      ...next,
      field: isLeft ? { ...field, text: openedText(next, { edit: field.kind, row: field.row }) } : null,
    };
  }
  if (!field) return null;
  if (isTextKey(key)) {
    const text = pressTextKey(field.text, key);
    // Once set, `isTyped` stays set, even if the old text is restored by hand. Moving the caret
    // alone doesn't set it.
    return { ...state, field: { ...field, text, isTyped: field.isTyped || text.text !== field.text.text } };
  }
  // Escape drops the typed text. A name closes, while the assignee and the days stay open and show
  // the stored value again.
  if (key === 'Escape') {
    if (field.kind === 'new') return null;
    if (field.kind === 'name') return { ...state, field: null };
    return {
      ...state,
      field: { ...field, text: openedText(state, { edit: field.kind, row: field.row }), isTyped: false },
    };
  }
  if (key === 'Tab' || field.kind === 'name') return leaveField(state);
  if (field.kind !== 'new') {
    // Enter accepts the value and keeps the field open. Reading the text back from `left` matters
    // for refused input: after "Tiles" in a field with 3 days, it shows 3 again.
    const left = leaveField(state);
    const text = openedText(left, { edit: field.kind, row: field.row });
    return { ...left, field: { ...field, text, isTyped: false } };
  }
  const text = field.text.text.trim();
  if (!text) return null;
  // A new task starts on the latest day on which another one ends, or today if there are none.
  // Sorting without a comparison function compares text, which gives the order of time only for
  // dates written with the year first.
  const end =
    history.now
      .map((task) => taskDays(task).end)
      .toSorted()
      .at(-1) ?? dateKeyOf(new Date());
  const task = { text, assignee: '', start: end, duration: NEW_TASK_DAYS };
  // `newName` must be emptied as well, or the name of the added task would come back when the
  // field is opened again.
  return {
    history: change(history, [...history.now, task]),
    newName: '',
    field: { ...field, text: fieldWith(''), isTyped: false },
  };
}

/**
 * The next state to redo is the first of `future`, and the current one goes to the end of `past`.
 * Returns null if nothing was undone.
 */
function redo<Content>({ now, past, future }: History<Content>): History<Content> | null {
  const [next, ...others] = future;
  return next === undefined ? null : { now: next, past: [...past, now], future: others };
}

/**
 * Gives the text and caret of a field that has just been opened. In the `new` field the caret is
 * at the end, which `strokesOf` brings about with the End key. A row that doesn't exist gives
 * empty values instead of an error.
 */
function openedText({ history, newName }: State, { edit, row }: { edit: FieldKind; row: number }): TextField {
  const { text = '', assignee = '', duration = 0 } = history.now[row] ?? {};
  if (edit === 'new') return { text: newName, anchor: newName.length, caret: newName.length };
  return fieldWith({ name: text, assignee, days: String(duration) }[edit]);
}

/** Accepts what was typed. */
function leaveField(state: State): State {
  const { field, history } = state;
  if (!field) return state;
  // Only the tasks get the trimmed text. The `new` field keeps its spaces, because its text isn't
  // accepted yet.
  const text = field.text.text.trim();
  const left = { ...state, field: null };
  const { kind, row } = field;
  if (kind === 'new') return { ...left, newName: field.text.text };
  // Refused input becomes an empty edit, which leaves the task as it was. An empty name is
  // refused, an empty assignee is not, and days must be from 1 to 999 without a leading zero: "12"
  // gives 12, while "0", "07" and "1000" change nothing.
  const edits = {
    name: text ? { text } : {},
    assignee: { assignee: text },
    days: /^[1-9]\d{0,2}$/.test(text) ? { duration: Number(text) } : {},
  };
  return { ...left, history: change(history, withTask(history.now, row, edits[kind])) };
}

/**
 * Keeps the number and order of the tasks, on which the row numbers in `apply` and `press` rely. A
 * row beyond the end changes nothing.
 */
const withTask = (tasks: readonly Task[], row: number, edit: Partial<Task>): readonly Task[] =>
  tasks.map((task, index) => (index === row ? { ...task, ...edit } : task));

function choose(state: State, random: () => number): Action {
  // The result may be one past the last row, so that a number also comes out when there are no
  // tasks. `apply` turns down such a row where a task is needed.
  const row = () => Math.floor(random() * (state.history.now.length + 1));
  const makers = [
    () => ({ edit: pickFrom(KINDS, random), row: row() }),
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ type: pickFrom(WORDS, random) }),
    () => ({ press: pickFrom(KEYS, random) }),
    () => ({ press: pickFrom(KEYS, random) }),
    () => (random() < 0.5 ? { setDate: pickFrom(DAYS, random), row: row() } : { remove: row() }),
    () => (random() < 0.2 ? { showCalendar: true } : { press: 'Enter' }) as Action,
  ] as const;
  // This ends because some action is possible in each state: showing the calendar is never
  // refused.
  for (;;) {
    const action = pickFrom<() => Action>(makers, random)();
    if (apply(state, action)) return action;
  }
}

export async function typeInSchedule(desk: TypingDesk, options: TypingOptions): Promise<string[]> {
  const { page, cloud } = desk;
  // The typist has a random sequence of its own, so the pauses don't influence which actions
  // `runTyping` draws for the same seed.
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));
  const rows = page.locator('li[data-row]');
  const newTask = page.getByPlaceholder('새 작업 이름을 입력하고 Enter');
  let projectId = '';

  async function middleOf(kind: FieldKind, row: number): Promise<{ x: number; y: number }> {
    const labels = { assignee: '담당', days: '기간(일)' };
    const target =
      kind === 'new'
        ? newTask
        : kind === 'name'
          ? rows.nth(row).locator('button[title]').first()
          : rows.nth(row).getByLabel(labels[kind]);
    // A missing row is reported at the end of the round.
    const box = await target.boundingBox({ timeout: MISSING_MS }).catch(() => null);
    // Without a box, the click goes to a fixed point instead of throwing, so the round goes on and
    // ends with a comparison.
    const { x, y, width, height } = box ?? { x: 700, y: 890, width: 0, height: 0 };
    return { x: x + width / 2, y: y + height / 2 };
  }

  async function strokesOf(action: Action, { field }: State): Promise<readonly Stroke[]> {
    if ('type' in action) return [{ text: action.type }];
    if ('press' in action) {
      // The field then shows another text, and the place of the caret in it doesn't matter.
      const isReplaced =
        field && field.kind !== 'new' && ['Enter', 'Escape', 'Control+z', 'Control+Shift+z'].includes(action.press);
      // Selecting everything makes the next typed text replace the whole value, wherever the
      // program left the caret.
      return isReplaced && field.kind !== 'name' ? [action.press, 'Control+a'] : [action.press];
    }
    if ('edit' in action) {
      const at = await middleOf(action.edit, action.row);
      return action.edit === 'new' ? [{ at }, 'End'] : [{ at, count: action.edit === 'name' ? 2 : 1 }];
    }
    if ('setDate' in action) {
      // The date field is reached with Tab from the assignee, and the date is then typed like any
      // other text.
      return [{ at: await middleOf('assignee', action.row) }, 'Tab', { text: action.setDate }, 'Enter'];
    }
    return 'remove' in action ? [{ at: await middleOf('name', action.remove) }, 'Delete'] : [];
  }

  // Makes one line of text per task, so that the number 3 in the model equals the "3" read from an
  // input. `readScreen` must join its parts in the same order.
  const contentOf = (tasks: readonly Task[]) =>
    tasks.map(({ text, assignee, start, duration }) => [text, assignee, start, duration].join(' | '));

  const editor: TypingEditor<State, Action> = {
    async open() {
      await openAddress(page, '#/home');
      projectId = await createProject(page);
      await openAddress(page, `#/planning?id=${projectId}`);
      await newTask.waitFor();
      return { history: startHistory<readonly Task[]>([]), field: null, newName: '' };
    },
    choose,
    apply,
    async perform(action, state) {
      if ('showCalendar' in action) {
        for (const name of ['캘린더', '일정표']) await page.getByRole('button', { name, exact: true }).click();
        await newTask.waitFor();
      } else await typist.send(await strokesOf(action, state));
    },
    // The open field counts as left, because `readScreen` clicks the `new` field before it reads
    // and `readStored` runs after that.
    contentOf: (state) => contentOf(leaveField(state).history.now),
    async readScreen() {
      await newTask.click();
      return rows.evaluateAll((items) =>
        items.map((item) => {
          const fields = [...item.querySelectorAll('input:not([type="date"])')] as HTMLInputElement[];
          // This relies on the order of the inputs in a row once the date inputs are left out. A
          // start shown as "2027. 03. 12" becomes "2027-03-12", the form that the model uses.
          const [assignee, start, days] = fields.map(({ value }) => value);
          const name = item.querySelector('button[title]')?.textContent;
          return [name, assignee, start?.replaceAll('. ', '-'), days].join(' | ');
        }),
      );
    },
    async readStored() {
      const [row] = await cloud.sql<{ planning: unknown }>(
        'select planning_json as planning from boards where id = $1',
        [projectId],
      );
      const { ganttTasks } = normalizeBoardPlanning(row?.planning);
      return contentOf(ganttTasks.map((task) => ({ ...task, start: taskDays(task).start })));
    },
  };
  return runTyping(editor, options);
}
