/**
 * Uses each control of an editor while a person writes or has selected an item, and then presses the next keys without a
 * click. They must still reach the text or the item, and nothing else. The walk finds the controls on the page, so a new
 * one is tried without a new line here.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import { openAddress } from '../typing/desk.ts';
import { createTypist } from '../typing/typist.ts';
import { type Control, operate, type Use, withoutNumbers } from './controls.ts';
import { type Item, NEXT_IN_TEXT, type NextKeys, nextWithItem, WORD } from './nextKeys.ts';
import { lookAt, rememberFields, type Screen } from './screen.ts';

export interface WalkedEditor {
  /** Its window, if that isn't the main one. */
  page?: Page;
  /** Opens a new document. */
  open(): Promise<void>;
  /** Removes everything from the open document. This is faster than a new one. */
  empty?(): Promise<void>;
  /** For each kind of text, opens an empty one. */
  texts: Readonly<Record<string, () => Promise<void>>>;
  /** For each kind of item, adds one and selects it. */
  items: Readonly<Record<string, () => Promise<void>>>;
  /** The content of the document. A selected item without text is the last one. */
  read(): Promise<Item[]>;
  /** Keys that end a text, if it can't be read before. */
  finish?: readonly string[];
  /** Finds the button of the tool in use. */
  tool?: string;
  /** The shortcut that duplicates the selected item, if it isn't Ctrl+D. */
  duplicate?: string;
  /** The names of the keys that work with a selected item, if not all do. */
  itemKeys?: readonly string[];
  /**
   * Controls that lead elsewhere although this can't be seen on the screen, with the reason. They are not used. The pattern can
   * also contain the place: `button "Bold", writing in a title`.
   */
  exceptions?: readonly Exception[];
}

type Exception = readonly [control: RegExp, reason: string];

export interface WalkOptions {
  /** Only uses controls with this in their path, such as `writing in note > button "Bold"`. */
  filter?: string;
  /** Uses one control of each kind, and one entry of each menu. */
  isShort?: boolean;
  /** How long the effect of the keys may take. */
  patience?: number;
  random: () => number;
  /** Called after each use of a control, while its effect is on the screen. */
  report?: (line: string, isFault: boolean) => Promise<void>;
}

/** Where a person works when the controls are used. */
interface Place {
  name: string;
  begin(): Promise<void>;
  nexts: readonly NextKeys[];
  /** The names of the controls beside the document. They do the same for each kind of text, so only the first one uses them. */
  shared: readonly string[];
  isFirst: boolean;
  isText: boolean;
  /** The kinds of controls that were used in such a place. */
  kinds: Set<string>;
  /** The screen before a control is used. */
  start?: Screen;
}

interface Step {
  control: string;
  use: Use;
  kind: string;
}

interface Attempt {
  /** `OK`, the reason why the keys may go elsewhere, or the fault. */
  result: string;
  isFault?: boolean;
  /** The controls that appeared. */
  opened: readonly Control[];
}

const OK = 'ok';
const LONGEST_PATH = 3;
const POLL_MS = 50;
const EXCEPTIONS: readonly Exception[] = [
  [/로그아웃/, 'signs out'],
  [/"다시 실행"/, 'moves the cursor to what it restores'],
  [/English/, 'changes all names'],
];

/** Returns a description of each control after which the keys went elsewhere. */
export async function walk(main: Page, editor: WalkedEditor, options: WalkOptions): Promise<string[]> {
  const { page = main } = editor;
  const { filter = '', isShort = false, patience = 4_000, random, report } = options;
  // Chosen colors and open panels would change the next attempt.
  await page.addInitScript(() => localStorage.clear());
  const exceptions = [...EXCEPTIONS, ...(editor.exceptions ?? [])];
  const faults: string[] = [];
  /** The controls that are on each page. The short walk leaves them out. */
  let topBar: readonly string[] = [];
  /** Whether the document can be used for the next attempt. */
  let canContinue = false;
  const places = await placesOf(editor);
  const wanted = places.filter(({ name }) => filter.startsWith(name));
  for (const place of wanted.length > 0 ? wanted : places) await walkFrom(place);
  return faults;

  async function placesOf({ texts, items }: WalkedEditor): Promise<Place[]> {
    const listNames = async () => (await lookAt(page)).controls.map(({ name }) => withoutNumbers(name));
    if (page === main) await openAddress(page, '#/home');
    if (isShort) topBar = await listNames();
    await openNew(true);
    const shared = await listNames();
    const textKeys = NEXT_IN_TEXT.map((next) => ({ ...next, keys: [...next.keys, ...(editor.finish ?? [])] }));
    const itemKeys = nextWithItem(editor.duplicate).filter(({ name }) => editor.itemKeys?.includes(name) ?? true);
    const [textKinds, itemKinds] = [new Set<string>(), new Set<string>()];
    return [
      ...Object.entries(texts).map(([text, begin], index) => ({
        name: `writing in ${text}`,
        begin,
        isText: true,
        nexts: textKeys,
        kinds: textKinds,
        shared,
        isFirst: index === 0,
      })),
      ...Object.entries(items).map(([item, begin], index) => ({
        name: `${item} selected`,
        begin,
        isText: false,
        nexts: itemKeys,
        kinds: itemKinds,
        shared,
        isFirst: index === 0,
      })),
    ];
  }

  async function walkFrom(place: Place): Promise<void> {
    const paths: (readonly Step[])[] = [[]];
    canContinue = false;
    for (const [index, path] of paths.entries()) {
      const name = [place.name, ...path.map(({ control, use }) => `${control} ${use}`)].join(' > ');
      const kind = path.at(-1)?.kind;
      const next = place.nexts[index % place.nexts.length];
      const isWanted = path.length === 0 || name.includes(filter) || filter.startsWith(name);
      if (!next || !isWanted || (isShort && kind && place.kinds.has(kind))) continue;
      const { result, opened, ...outcome } = await attempt(place, path, next);
      canContinue = result === OK;
      // Without a control, the keys always work.
      const isFault = outcome.isFault === true || (path.length === 0 && !canContinue);
      // A control that leads elsewhere says nothing about the others of its kind.
      if (kind && (canContinue || isFault || path.length > 1)) place.kinds.add(kind);
      const line = `${name}, ${next.name}: ${result}`;
      await report?.(line, isFault);
      if (isFault) faults.push(line);
      if (path.length === LONGEST_PATH) continue;
      const isShared = ({ name }: Control) => place.shared.includes(withoutNumbers(name));
      const own = opened.filter((control) => !isShared(control));
      for (const control of place.isFirst ? [...own, ...opened.filter(isShared)] : own) {
        if ((control.isPlace && path.length === 0) || topBar.includes(withoutNumbers(control.name))) continue;
        const steps = control.uses.map((use) => ({ control: control.name, use, kind: `${control.kind} ${use}` }));
        paths.push(...steps.map((step) => [...path, step]));
      }
    }
  }

  async function attempt(place: Place, path: readonly Step[], next: NextKeys): Promise<Attempt> {
    const quick = await use(place, path, next, false).catch(() => null);
    if (quick && !quick.isFault) return quick;
    // What was done before must not be the cause of a fault.
    return use(place, path, next, true).catch((error) => ({ result: `${error}`, isFault: true, opened: [] }));
  }

  async function use(place: Place, path: readonly Step[], next: NextKeys, isNew: boolean): Promise<Attempt> {
    const used = `${path.at(-1)?.control}, ${place.name}`;
    const [, reason] = exceptions.find(([control]) => control.test(used)) ?? [];
    if (reason) return { result: reason, opened: [] };
    const start = await begin(place, next, isNew);
    const typist = await createTypist(page, random);
    const items = await editor.read();
    let [before, screen]: [Screen | null, Screen] = [null, start];
    for (const { control, use } of path) {
      before = screen;
      if (!(await operate(page, typist, control, use))) return { result: 'not found again', opened: [] };
      screen = await lookAt(page, editor.tool);
    }
    if (screen.address !== start.address) return { result: 'leaves the page', opened: [] };
    if (screen.tool !== start.tool) return { result: `chooses the tool "${screen.tool}"`, opened: [] };
    const known = [...(before ? start.controls : []), ...(before?.controls ?? [])].map(({ name }) => name);
    const opened = screen.controls.filter(({ name }) => !known.includes(name));
    // Most controls of a dialog keep it open.
    if (isShort && screen.hasDialog) opened.length = 0;
    // People close what they have only looked at.
    for (let presses = 0; before && screen.popups > before.popups && presses < 3; presses += 1) {
      await typist.send(['Escape']);
      screen = await lookAt(page, editor.tool);
    }
    if (screen.isCovered) return { result: 'stays open', opened: [] };
    if (screen.isInNewField) return { result: 'opens a field', opened };
    const content = await editor.read();
    const { id } = usedItem(content, usedItem(items)?.id) ?? {};
    if (id === undefined) return { result: 'removes it', opened: [] };
    if (!place.isText && content.length > items.length) return { result: 'selects a new item', opened: [] };
    await typist.send(next.keys);
    return { ...(await check(id, { content, screen, next })), opened };
  }

  async function begin(place: Place, next: NextKeys, isNew: boolean): Promise<Screen> {
    if (!isNew && canContinue && editor.empty) await editor.empty();
    else await openNew(isNew);
    await place.begin();
    await (await createTypist(page, () => 0)).send(next.before);
    await rememberFields(page);
    const screen = await lookAt(page, editor.tool);
    place.start ??= screen;
    return isNew || isSameScreen(screen, place.start) ? screen : begin(place, next, true);
  }

  async function check(
    id: string,
    { content, screen, next }: { content: Item[]; screen: Screen; next: NextKeys },
  ): Promise<Omit<Attempt, 'opened'>> {
    const deadline = Date.now() + patience;
    for (;;) {
      const now = await editor.read();
      if (next.hasWorked(id, content, now)) return { result: OK };
      if (Date.now() > deadline) {
        const changes = [differenceOf(content, now), ...changedControls(screen, await lookAt(page, editor.tool))];
        return { result: `FAULT: ${changes.join(', ')}`, isFault: true };
      }
      await wait(POLL_MS);
    }
  }

  async function openNew(isReloaded: boolean): Promise<void> {
    if (page === main) await openAddress(page, '#/home');
    // Otherwise, each new project would add a tab.
    const tabs = page.locator('header [role="tab"]');
    for (let count = await tabs.count(); count > 0; count -= 1) {
      // Not a real click: a dialog can still cover the tab.
      await tabs.nth(count - 1).dispatchEvent('auxclick', { button: 1 });
      await tabs.nth(count - 1).waitFor({ state: 'detached' });
    }
    if (isReloaded || page !== main) await page.reload();
    await editor.open();
  }
}

/** Returns the text in which the person writes, or the selected item. */
function usedItem(items: readonly Item[], id = items.at(-1)?.id): Item | undefined {
  return items.find(({ text }) => text.includes(WORD)) ?? items.find((item) => item.id === id);
}

/** Chosen colors, open panels and other tools would change the next attempt. */
function isSameScreen(screen: Screen, expected: Screen | undefined): boolean {
  const described = (seen: Screen | undefined) =>
    seen && { ...seen, address: '', controls: seen.controls.map(({ name, state }) => [withoutNumbers(name), state]) };
  return isDeepStrictEqual(described(screen), described(expected));
}

function differenceOf(before: readonly Item[], after: readonly Item[]): string {
  const [was, is] = [before, after].map((items) => items.map(({ text }) => `"${text}"`).join(' '));
  return was === is ? `still ${was}` : `${was} became ${is}`;
}

function changedControls({ controls: before }: Screen, { controls: after }: Screen): string[] {
  return after
    .filter(({ name, state }) => before.some((one) => one.name === name && one.state !== state))
    .map(({ name, state }) => `${name} is now ${state}`);
}
