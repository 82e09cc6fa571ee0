/** Finds and uses the controls of a page, as a person does who only sees the screen. */
import type { JSHandle, Page } from 'playwright-core';
import type { Typist } from '../typing/typist.ts';

/** "Enter" and "Escape" are pressed in a field after another value was typed. */
export type Use = 'click' | 'drag' | 'Enter' | 'Escape';

export interface Control {
  /** Names the control in reports, and finds it again on the same screen. */
  name: string;
  uses: Use[];
  /** Whether it is pressed, checked or selected, or its value. */
  state: string;
  /** Whether it is a text field, which people only use to write there. */
  isPlace: boolean;
  /** It is the same for controls that take and return the keyboard in the same way. */
  kind: string;
}

interface FoundControl extends Control {
  element: HTMLElement;
}

/** A new value for each kind of field. All others are left unchanged. */
const NEW_VALUES = { number: '24', color: '#8D6E52' } as const;

export async function listControls(page: Page): Promise<Control[]> {
  const found = await page.evaluateHandle(findControls);
  const controls = await found.evaluate((all) => all.map(({ element: _, ...control }) => control));
  await found.dispose();
  return controls;
}

/** New projects have other numbers in their names. */
export const withoutNumbers = (name: string) => name.replace(/\d+/g, '');

/** Returns false if there is no such control on the screen (any more). */
export async function operate(page: Page, typist: Typist, name: string, use: Use): Promise<boolean> {
  const found = await page.evaluateHandle(findControls);
  const names = await found.evaluate((all) => all.map((control) => control.name));
  const handle: JSHandle<HTMLElement | undefined> = await found.evaluateHandle(
    (all, index) => all[index]?.element,
    names.includes(name) ? names.indexOf(name) : names.map(withoutNumbers).indexOf(withoutNumbers(name)),
  );
  await found.dispose();
  const element = handle.asElement();
  if (!element) return false;
  if (use === 'drag') {
    const { x = 0, y = 0, width = 0, height = 0 } = (await element.boundingBox()) ?? {};
    const at = { x: x + width / 2, y: y + height / 2 };
    await typist.send([{ at, to: { x: at.x + 12, y: at.y } }]);
    return true;
  }
  // Some controls disappear by themselves, for example when a file is ready.
  const isClicked = await element.click({ timeout: 5_000 }).then(
    () => true,
    () => false,
  );
  if (!isClicked || use === 'click') return isClicked;
  const value = await element.evaluate((field, { number, color }) => {
    if (/decimal|numeric/.test(field.inputMode)) return number;
    return field instanceof HTMLInputElement && /^#/.test(field.value || field.placeholder) ? color : '';
  }, NEW_VALUES);
  await typist.send([...(value ? ['Control+a', { text: value }] : []), use]);
  return true;
}

/** Links lead to another page, so they are not listed. Runs in the page, and can't use anything else of this file. */
function findControls(): FoundControl[] {
  const roles =
    'button checkbox combobox menuitem menuitemcheckbox menuitemradio option radio slider spinbutton switch tab';
  const selector = ['button, input, select', ...roles.split(' ').map((role) => `[role="${role}"]`)].join();
  const found: FoundControl[] = [];
  const counts = new Map<string, number>();
  for (const element of document.querySelectorAll<HTMLElement>(selector)) {
    // Entries of lists are selected on purpose, and a script can't use the color picker of the system.
    if (element.matches('[data-entry], [type="color"]')) continue;
    // Controls of another text lead there.
    const composer = element.closest('[data-composer]');
    if (composer && !composer.contains(document.activeElement)) continue;
    if (element.closest(':disabled, [aria-disabled="true"], [data-disabled="true"], [inert]')) continue;
    const target = targetOf(element);
    if (!target || !isReachable(target)) continue;
    const role = element.getAttribute('role') ?? '';
    const isField = element.matches(
      'input:not([type="checkbox"], [type="radio"], [type="range"], [type="color"], [readonly])',
    );
    // After Enter, people go on typing in a search.
    const isSearch = element.matches('[type="search"]');
    const isSlider = role === 'slider' || element.matches('[type="range"]');
    const words = nameOf(element).replace(/\s+/g, ' ').trim().slice(0, 40);
    const name = `${role || element.localName} "${words}"`;
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    found.push({
      element: target,
      name: count > 1 ? `${name} ${count}` : name,
      uses: isSearch ? ['Escape'] : isField ? ['Enter', 'Escape'] : isSlider ? ['drag'] : ['click'],
      state: stateOf(element),
      isPlace: isField && !isSearch && !element.matches('[inputmode], [aria-haspopup], [role="dialog"] *'),
      kind: [role || element.localName, element.getAttribute('aria-haspopup'), element.tabIndex].join(' '),
    });
  }
  return found;

  /** The box of a checkbox or switch can be hidden, and people click its label. */
  function targetOf(element: HTMLElement): HTMLElement | null | undefined {
    const { width, height } = element.getBoundingClientRect();
    const isShown =
      width > 2 && height > 2 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (isShown) return element;
    return element instanceof HTMLInputElement && element.checkVisibility() ? element.labels?.[0] : null;
  }

  function isReachable(target: HTMLElement): boolean {
    if (isOnTop(target)) return true;
    target.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    return isOnTop(target);
  }

  function isOnTop(target: HTMLElement): boolean {
    const { x, y, width, height } = target.getBoundingClientRect();
    const top = document.elementFromPoint(x + width / 2, y + height / 2);
    return top !== null && (target.contains(top) || (top.contains(target) && top.matches('label')));
  }

  function stateOf(element: HTMLElement): string {
    const states = ['pressed', 'checked', 'selected', 'valuenow'].map((state) => element.getAttribute(`aria-${state}`));
    const value = element instanceof HTMLInputElement ? (element.checked ? 'checked' : element.value) : null;
    return states.find((state) => state !== null) ?? value ?? '';
  }

  function nameOf(element: HTMLElement): string {
    const labels = element instanceof HTMLInputElement ? element.labels : null;
    const label = element.getAttribute('aria-labelledby')?.split(' ')[0];
    const own =
      element.getAttribute('aria-label') ||
      (label && document.getElementById(label)?.textContent) ||
      labels?.[0]?.textContent ||
      element.title ||
      element.textContent ||
      element.getAttribute('placeholder');
    if (own?.trim()) return own;
    // The arrows of a number field have no names.
    for (let part = element.parentElement; part; part = part.parentElement) {
      const field = part.querySelector('input');
      if (field && field !== element) return `${nameOf(field)} ${element.localName}`;
    }
    return '';
  }
}
