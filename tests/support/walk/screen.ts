/** What a person sees of a page: its controls, what is open, and which tool is in use. */
import { setTimeout as wait } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import { type Control, listControls } from './controls.ts';
import { WORD } from './nextKeys.ts';

export interface Screen {
  address: string;
  controls: Control[];
  /** The number of open menus, lists, palettes and dialogs. */
  popups: number;
  /** Whether one of them keeps the keyboard until it is closed. */
  isCovered: boolean;
  hasDialog: boolean;
  tool: string | null;
  /** Whether a text field that was just opened has the focus. */
  isInNewField: boolean;
}

const KEEPS_KEYBOARD = '[aria-modal="true"], [role="menu"], [role="listbox"]';
const POPUPS = `${KEEPS_KEYBOARD}, [role="dialog"]`;
const FIELDS = 'input, textarea, [contenteditable="true"]';
const POLL_MS = 60;

interface PageWithFields {
  knownFields?: Element[];
}

/** Text fields that appear after this are new. */
export async function rememberFields(page: Page): Promise<void> {
  await page.evaluate((selector) => {
    (globalThis as PageWithFields).knownFields = [...document.querySelectorAll(selector)];
  }, FIELDS);
}

/** Waits until the page no longer changes. `tool` finds the button of the tool in use. */
export async function lookAt(page: Page, tool = ''): Promise<Screen> {
  for (let before: Screen | null = null; ; ) {
    // The page can be reloaded meanwhile, for example in another language.
    const screen = await glanceAt(page, tool).catch(() => null);
    if (screen && isDeepStrictEqual(screen, before)) return screen;
    before = screen;
    await wait(POLL_MS);
  }
}

async function glanceAt(page: Page, tool: string): Promise<Screen> {
  const controls = await listControls(page);
  const rest = await page.evaluate(
    ([popups, covers, fields, toolButton, word]) => {
      const countShown = (selector: string) =>
        [...document.querySelectorAll(selector)].filter((element) => element.checkVisibility()).length;
      const { knownFields = [] } = globalThis as PageWithFields;
      const focused = document.activeElement;
      const written = focused && 'value' in focused ? String(focused.value) : focused?.textContent;
      return {
        address: location.hash,
        popups: countShown(popups),
        isCovered: countShown(covers) > 0,
        hasDialog: countShown('[aria-modal="true"]') > 0,
        tool: toolButton ? (document.querySelector(toolButton)?.getAttribute('aria-label') ?? null) : null,
        isInNewField: focused?.matches(fields) === true && !knownFields.includes(focused) && !written?.includes(word),
      };
    },
    [POPUPS, KEEPS_KEYBOARD, FIELDS, tool, WORD] as const,
  );
  return { controls, ...rest };
}
