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
  tool: string | null;
  /** Whether a text field that was just opened has the focus. */
  isInNewField: boolean;
}

const KEEPS_KEYBOARD = '[aria-modal="true"], [role="menu"], [role="listbox"]';
const POPUPS = `${KEEPS_KEYBOARD}, [role="dialog"]`;
const POLL_MS = 60;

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
    ([popups, covers, toolButton, word]) => {
      const countShown = (selector: string) =>
        [...document.querySelectorAll(selector)].filter((element) => element.checkVisibility()).length;
      const fields = document.querySelectorAll('input, textarea, [contenteditable="true"]');
      // Since the page was loaded.
      const seen = globalThis as { firstFields?: Set<Element> };
      seen.firstFields ??= new Set(fields);
      const newFields = [...fields].filter(
        (field) => !seen.firstFields?.has(field) && !field.textContent.includes(word),
      );
      return {
        address: location.hash,
        popups: countShown(popups),
        isCovered: countShown(covers) > 0,
        tool: toolButton ? (document.querySelector(toolButton)?.getAttribute('aria-label') ?? null) : null,
        isInNewField: newFields.some((field) => field === document.activeElement),
      };
    },
    [POPUPS, KEEPS_KEYBOARD, tool, WORD] as const,
  );
  return { controls, ...rest };
}
