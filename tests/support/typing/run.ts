/**
 * Types, clicks, pastes and undoes at random in an editor, as quickly as people do, and compares the result with a small
 * model of what these keys do in every office program. A failed round is repeated with fewer and fewer actions, so that
 * the report names only those that matter.
 */
import { isDeepStrictEqual } from 'node:util';
import { seededRandom } from '../seededRandom.ts';

/** An editor as the run sees it. `State` is the model of its content and caret; `Action` is plain data. */
export interface TypingEditor<State, Action> {
  /** Opens a new, empty document and returns its model. */
  open(): Promise<State>;
  /** Chooses an action that is possible in this state. */
  choose(state: State, random: () => number): Action;
  /** Returns the state after the action, or null if the action isn't possible (any more). */
  apply(state: State, action: Action): State | null;
  /** Sends the keys and clicks, and doesn't wait for their effect. */
  perform(action: Action, state: State): Promise<void>;
  /** The content that the user must see, and that must be stored. */
  contentOf(state: State): unknown;
  readScreen(): Promise<unknown>;
  readStored(): Promise<unknown>;
}

export interface TypingOptions {
  seed: string;
  actionsInRound: number;
  rounds: number;
  /** No round starts after this time. */
  endAt?: number;
  /** How often a failed round is repeated to find the actions that matter. */
  repeats?: number;
  /** Compares the screen after each action. This finds mistakes of the model faster, but misses faults of quick work. */
  isStepwise?: boolean;
  log?: (line: string) => void;
}

const SETTLE_MS = 20_000;
/** After a single action, or if the same difference is only looked for again. */
const SHORT_SETTLE_MS = 4_000;
const POLL_MS = 250;

/** Returns a description of each failed round. */
export async function runTyping<State, Action>(
  editor: TypingEditor<State, Action>,
  options: TypingOptions,
): Promise<string[]> {
  const {
    seed,
    actionsInRound,
    rounds,
    endAt = Infinity,
    repeats = 0,
    isStepwise = false,
    log = () => undefined,
  } = options;
  const problems: string[] = [];
  for (let round = 1; round <= rounds && Date.now() < endAt; round += 1) {
    const random = seededRandom(`${seed}/${round}`);
    const actions: Action[] = [];
    const chooseNext = (state: State) => {
      if (actions.length === actionsInRound) return null;
      const action = editor.choose(state, random);
      actions.push(action);
      return action;
    };
    const difference = await playRound(editor, chooseNext, isStepwise);
    log(`Round ${round}: ${actions.length} actions, ${difference ? 'different' : 'as expected'}`);
    if (!difference) continue;
    log(difference);
    const problem = await describeShortest(editor, { actions, difference, repeats });
    log(problem);
    problems.push(problem);
  }
  return problems;
}

/** Performs actions until there are no more. Returns null if the screen and the stored document are as expected. */
async function playRound<State, Action>(
  editor: TypingEditor<State, Action>,
  nextAction: (state: State) => Action | null,
  isStepwise = false,
  patience = SETTLE_MS,
): Promise<string | null> {
  let state: State = await editor.open();
  for (let action = nextAction(state); action !== null; action = nextAction(state)) {
    const next = editor.apply(state, action);
    if (next === null) continue;
    await editor.perform(action, state);
    state = next;
    const shown = editor.contentOf(state);
    const found = isStepwise ? await waitForContent(() => editor.readScreen(), shown, SHORT_SETTLE_MS) : null;
    if (found) return `Expected: ${JSON.stringify(shown)}\nScreen: ${JSON.stringify(found.content)}`;
  }
  const expected = editor.contentOf(state);
  for (const [place, read] of Object.entries({ Screen: editor.readScreen, Stored: editor.readStored })) {
    const found = await waitForContent(() => read.call(editor), expected, patience);
    if (found) return `Expected: ${JSON.stringify(expected)}\n${place}: ${JSON.stringify(found.content)}`;
  }
  return null;
}

/** Returns null as soon as the content is as expected, or the last content after some time. */
async function waitForContent(
  read: () => Promise<unknown>,
  expected: unknown,
  patience: number,
): Promise<{ content: unknown } | null> {
  const deadline = Date.now() + patience;
  for (;;) {
    const content = await read();
    if (isDeepStrictEqual(content, expected)) return null;
    if (Date.now() > deadline) return { content };
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
}

/** Leaves out parts of the actions, first halves and then smaller ones, as long as the round still fails. */
async function describeShortest<State, Action>(
  editor: TypingEditor<State, Action>,
  found: { actions: Action[]; difference: string; repeats: number },
): Promise<string> {
  let { actions, difference, repeats } = found;
  for (let size = Math.ceil(actions.length / 2); size >= 1 && repeats > 0; size = size > 1 ? Math.ceil(size / 2) : 0) {
    for (let start = 0; start < actions.length && repeats > 0; repeats -= 1) {
      const fewer = actions.toSpliced(start, size);
      const remaining = [...fewer];
      const stillFails = await playRound(editor, () => remaining.shift() ?? null, false, SHORT_SETTLE_MS);
      if (stillFails) [actions, difference] = [fewer, stillFails];
      else start += size;
    }
  }
  return [...actions.map((action) => JSON.stringify(action)), difference].join('\n');
}
