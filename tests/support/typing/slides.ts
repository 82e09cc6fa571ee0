/** Slides: texts, cells, comments and shapes, with the controls beside the page. */
import { type LooseRecord, listOf, recordOf } from '../../../src/shared/records/looseValues.ts';
import { button } from '../pageActions.ts';
import { pickFrom, seededRandom } from '../seededRandom.ts';
import { openAddress, type TypingDesk } from './desk.ts';
import { runTyping, type TypingEditor, type TypingOptions } from './run.ts';
import { fieldWith, insertText, pressTextKey, selectedText, TEXT_KEYS, type TextField } from './textField.ts';
import { createTypist, type Stroke } from './typist.ts';

const STAGE = '[data-slide-stage]';
/**
 * Places are numbered row by row from 0 to 11. For place 6, 6 % 4 = 2 and floor(6 / 4) = 1, so its
 * object is drawn 480 to the right of the corner of the stage and 400 below it.
 */
const COLUMNS = [60, 270, 480, 690] as const;
const ROWS = [240, 400, 560] as const;
const PLACES = COLUMNS.length * ROWS.length;
/** For each kind of text, its tool, and its distance from the place where the object was drawn. */
const KINDS = {
  text: { tool: 't', x: 8, y: 8 },
  cell: { tool: 'b', x: 8, y: 8 },
  callout: { tool: 'c', x: 66, y: -46 },
  bubble: { tool: 's', x: 66, y: -46 },
  shape: { tool: 'r', x: 50, y: 30 },
} as const;
type Kind = keyof typeof KINDS;
/**
 * The type check makes sure that each name is a kind, but not that the list is complete. A new
 * kind in KINDS is not drawn until its name is added here too.
 */
const KIND_NAMES = ['text', 'cell', 'callout', 'bubble', 'shape'] as const satisfies Kind[];

const WORDS = ['Oak', '마루', '12', ' red', 'ht'] as const;
/** Texts that are wrapped have several lines for Home and End. */
const MAX_LENGTH = 5;
/**
 * These are labels on the screen. The function operate skips a label that it can't find, so a
 * label that changes there must change here, or its control is left out without an error.
 */
const CONTROLS = ['굵게', '기울임', '가운데', '맨 앞으로', '확대', '글자 크기', '글꼴', '투명도', '색'] as const;

interface WrittenText {
  kind: Kind;
  place: number;
  text: string;
}

interface State {
  /**
   * While a text is open, its entry here keeps the words from before. The new ones are in the
   * field until closed() writes them back.
   */
  texts: readonly WrittenText[];
  /** The place of the text that is open or selected. */
  current: number | null;
  /**
   * Null if nothing is open. A field always comes with a current place, because closed() finds the
   * entry to update by that place.
   */
  field: TextField | null;
}

type Action =
  | { create: Kind; at: number }
  | { open: number }
  | { type: string }
  | { press: (typeof TEXT_KEYS)[number] | 'Escape' }
  | { use: (typeof CONTROLS)[number] }
  | { remove: true };

export async function typeInSlides(
  { page, program, projectId }: TypingDesk,
  options: TypingOptions,
): Promise<string[]> {
  const typist = await createTypist(page, seededRandom(`${options.seed}/pauses`));

  async function pointOf(place: number, { x, y } = { x: 0, y: 0 }) {
    const stage = await page.locator(STAGE).boundingBox();
    const [column = 0, row = 0] = [COLUMNS[place % COLUMNS.length], ROWS[Math.floor(place / COLUMNS.length)]];
    return { x: (stage?.x ?? 0) + column + x, y: (stage?.y ?? 0) + row + y };
  }

  /** Not all objects have each control. */
  async function operate(control: (typeof CONTROLS)[number]): Promise<void> {
    const panel = page.getByRole('complementary');
    // Locators search the page when they are used, so building all of them here does no harm.
    // Labels without an entry, such as 굵게, are looked up as buttons of the panel.
    const found =
      {
        확대: page.getByRole('button', { name: control, exact: true }),
        '글자 크기': panel.getByLabel(control),
        글꼴: panel.getByRole('combobox', { name: control }),
        투명도: panel.getByRole('slider'),
        색: panel.getByRole('radio', { name: '#2F6FDB' }).last(),
      }[control as string] ?? panel.getByRole('button', { name: control, exact: true });
    if ((await found.count()) === 0) return;
    await found.click();
    // The zoom is taken back at once, because pointOf adds fixed distances that don't follow the
    // scale.
    if (control === '확대') await page.getByRole('button', { name: '축소', exact: true }).click();
    if (control === '글자 크기') await typist.send(['Control+a', { text: '26' }, 'Enter']);
    if (control === '글꼴') await typist.send(['Escape']);
  }

  // Used for the screen as well as for the stored state: both compare the document that the
  // program loads, not the drawing on the canvas.
  async function readTexts(): Promise<string[]> {
    // The parameters are behind the hash, as in #/project?id=7, so the search parameters of the
    // URL itself don't contain them.
    const id = new URLSearchParams(new URL(page.url()).hash.split('?')[1]).get('document') ?? '';
    const answer = await program.invoke('drawing-document:load', { documentSpace: { kind: 'personal' }, id });
    if (!answer.ok) throw new Error(answer.error);
    // Sorted, as in contentOf, so that the order of the objects in the document doesn't matter.
    return listOf(answer.document.overlayJson.objects).map(recordOf).flatMap(storedTexts).toSorted();
  }

  const editor: TypingEditor<State, Action> = {
    async open() {
      await openAddress(page, `#/project?id=${projectId}`);
      await button(page, '새 슬라이드').first().click();
      await page.getByRole('menuitem', { name: '빈 슬라이드' }).click();
      await page.locator(`${STAGE}[aria-busy="false"]`).waitFor();
      return { texts: [], current: null, field: null };
    },
    choose(state, random) {
      const place = () => Math.floor(random() * PLACES);
      // Typing and the controls are listed twice to be picked more often.
      const makers = [
        () => ({ create: pickFrom(KIND_NAMES, random), at: place() }),
        () => ({ open: place() }),
        () => ({ type: pickFrom(WORDS, random) }),
        () => ({ type: pickFrom(WORDS, random) }),
        () => ({ use: pickFrom(CONTROLS, random) }),
        () => ({ use: pickFrom(CONTROLS, random) }),
        () => ({ press: pickFrom([...TEXT_KEYS, 'Escape'], random) }),
        () => ({ remove: true }) as const,
      ] as const satisfies (() => Action)[];
      // Draws until the model accepts an action. On an empty slide only a new object passes, since
      // there is nothing to open, use or remove and no field to type in.
      for (;;) {
        const action: Action = pickFrom<(typeof makers)[number]>(makers, random)();
        if (applyAction(state, action)) return action;
      }
    },
    apply: applyAction,
    // This has to be the state before the action. After an opening, current would already be the
    // clicked place, and strokesOf would open each table with one click instead of two.
    async perform(action, state) {
      if ('use' in action) return operate(action.use);
      await typist.send(await strokesOf(action, state));
    },
    contentOf,
    readScreen: readTexts,
    readStored: readTexts,
  };
  return runTyping(editor, options);

  async function strokesOf(
    action: Exclude<Action, { use: string }>,
    { texts, current, field }: State,
  ): Promise<readonly Stroke[]> {
    if ('type' in action) return [{ text: action.type }];
    if ('press' in action) return [action.press];
    if ('remove' in action) return ['Delete'];
    const isNew = 'create' in action;
    const place = isNew ? action.at : action.open;
    const kind = isNew ? action.create : (texts.find((text) => text.place === place)?.kind ?? 'text');
    const { tool, ...inside } = KINDS[kind];
    // A click on a selected table opens the cell.
    const count = kind === 'cell' && (isNew || current === place) ? 1 : 2;
    const open = { at: await pointOf(place, inside), count };
    if (!isNew) return [open];
    // Escape leaves an open text first, or the letter of the tool would be typed into it. A
    // callout at place 6 then takes the key c and a double-check-free single click at the place
    // itself.
    const drawn = [...(field ? ['Escape'] : []), tool, { at: await pointOf(place) }];
    // A new text, callout or bubble takes letters as soon as it is drawn. A cell or a shape must
    // be opened by a further click inside it.
    return kind === 'cell' || kind === 'shape' ? [...drawn, open] : drawn;
  }
}

/**
 * Returns the state after the action, or null if the action is impossible or its result can't be
 * predicted. The given state is never changed, so choose can try actions on it freely.
 */
function applyAction(state: State, action: Action): State | null {
  const { texts, current, field } = state;
  if ('create' in action) {
    const { create: kind, at: place } = action;
    // The place identifies a text everywhere in the model, so there can't be two at the same one.
    if (texts.some((text) => text.place === place)) return null;
    return { texts: [...closed(state).texts, { kind, place, text: '' }], current: place, field: fieldWith('') };
  }
  if ('open' in action) {
    const opened = texts.find(({ place }) => place === action.open);
    // A double click on a text selects a word.
    if (!opened || opened.kind === 'text' || (field && current === opened.place)) return null;
    return { texts: closed(state).texts, current: opened.place, field: fieldWith(opened.text) };
  }
  // Controls change the look and not the words, so the state stays as it is.
  if ('use' in action) return current === null ? null : state;
  if ('remove' in action) {
    const removed = texts.find(({ place }) => place === current);
    // In an open field, Delete would remove a letter and not the object.
    if (field || !removed) return null;
    const others = texts.filter((text) => text !== removed);
    return { texts: others, current: null, field: null };
  }
  if (!field) return null;
  if ('type' in action) {
    const next = insertText(field, action.type);
    // The limit counts the whole text. After Oak, 12 makes five characters and is accepted, but
    // another word on top of that is refused.
    return next.text.length > MAX_LENGTH ? null : { ...state, field: next };
  }
  if (action.press === 'Escape') return closed(state);
  // The canvas library keeps the whole text selected.
  if (action.press === 'Shift+ArrowLeft' && selectedText(field) === field.text) return null;
  return { ...state, field: pressTextKey(field, action.press) };
}

/** Texts without words disappear. */
function closed({ texts, current, field }: State): State {
  if (!field) return { texts, current, field };
  const written = texts.map((text) => (text.place === current ? { ...text, text: field.text } : text));
  const left = written.filter(({ kind, text }) => kind !== 'text' || text.trim());
  // Empty cells, callouts and bubbles stay selected after they are closed, but an empty text or
  // shape doesn't. Then current is null, and controls and removal are refused until something else
  // is opened or drawn.
  const isSelected = written.some(
    ({ kind, place, text }) => place === current && (text.trim() || !['text', 'shape'].includes(kind)),
  );
  return { texts: left, current: isSelected ? current : null, field: null };
}

/**
 * Must give the same form as storedTexts: the kind, a space and the trimmed words, without empty
 * texts. Closing first includes the letters of an open field.
 */
function contentOf(state: State): string[] {
  return closed(state)
    .texts.filter(({ text }) => text.trim())
    .map(({ kind, text }) => `${kind} ${text.trim()}`)
    .toSorted();
}

/**
 * The first mark that is found decides the kind, so the plain text at the end is reached only by
 * objects without a table, a memo or parts.
 */
function storedTexts({ text, sornLabelOf, sornReview, sornTable, objects }: LooseRecord): string[] {
  const named = (kind: Kind, words: unknown) => (String(words ?? '').trim() ? [`${kind} ${String(words).trim()}`] : []);
  if (sornTable) return listOf(recordOf(sornTable).cells).flatMap((cell) => named('cell', recordOf(cell).text));
  if (sornReview) return named('callout', recordOf(sornReview).memo);
  if (objects) return listOf(objects).flatMap((part) => named('bubble', recordOf(part).text));
  return named(sornLabelOf ? 'shape' : 'text', text);
}
