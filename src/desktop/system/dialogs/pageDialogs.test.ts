/*
 * Tests the dialogs drawn in browser windows by operating them as a user would. One headless
 * desktop and one temporary folder serve all tests. Each test opens a dialog without awaiting it,
 * lets `whenShown` find the newest window and act in it, and only then awaits the answer; awaiting
 * it earlier would block the test. A dialog must be finished before the next one starts, because
 * windows are told apart only by their order.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { AppWindow, Dialogs, MessageBox } from '../../contract.ts';
import { createDesktop } from '../../index.ts';
import { browserFolders } from '../../testFolders.ts';
import { createPageDialogs } from './pageDialogs.ts';

let folder: string;
let desktop: ReturnType<typeof createDesktop>;
let main: AppWindow;
let dialogs: Omit<Dialogs, 'error'>;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'page-dialogs-'));
  await mkdir(join(folder, 'files', 'plans'), { recursive: true });
  for (const name of ['a.png', 'B.PNG', 'notes.txt', 'plans/c.png']) await writeFile(join(folder, 'files', name), '');
  const version = '1.0.0';
  desktop = createDesktop({ version, packaged: false, resourcesPath: folder, pagesFolder: folder, headless: true });
  desktop.application.setUserDataFolder(join(folder, 'data'));
  await desktop.application.start();
  main = desktop.windows.create({ width: 800, height: 600 });
  dialogs = createPageDialogs({ ...desktop, getLocale: () => 'en-US' });
});

afterAll(async () => {
  // Quitting ends in `process.exit`, which would stop the test run. The mock turns that call into
  // the signal that the folders can be removed.
  const ended = new Promise<void>((resolve) => {
    vi.spyOn(process, 'exit').mockImplementation(resolve as () => never);
  });
  desktop.application.quit();
  await ended;
  for (const used of [folder, ...browserFolders(join(folder, 'data'))])
    await rm(used, { recursive: true, force: true, maxRetries: 5 });
});

/** Waits until the newest dialog shows this text, then runs the script in it. */
async function whenShown(text: string, script: string) {
  // Repeats both the script and the check, because the dialog's window may not exist yet or its
  // page may still be empty.
  await vi.waitFor(
    async () => {
      const shown = await desktop.windows.all().at(-1)?.page.evaluate('document.body.textContent');
      expect(shown).toContain(text);
    },
    { timeout: 60_000, interval: 100 },
  );
  await desktop.windows.all().at(-1)?.page.evaluate(`{ ${script} }`);
}
const press = (label: string) =>
  `[...document.querySelectorAll('button')].find((b) => b.textContent === '${label}').click()`;
/**
 * Setting `selected` from a script fires no event, so `onchange` is called directly. `main`
 * excludes the list of filters, which stands in the footer.
 */
const select = (...names: string[]) =>
  `for (const o of document.querySelectorAll('main option')) o.selected = ${JSON.stringify(names)}.includes(o.value);
   document.querySelector('main select').onchange();`;
const pressEscape = "document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))";

describe('message dialog', () => {
  // `cancelId` lies outside the two buttons, so 5 can't come from a press. The tags must show up
  // in the page's text, which they wouldn't if the message were inserted as markup.
  const box: MessageBox = { message: 'Three <i>uploads</i>', buttons: ['Wait', 'Stop'], cancelId: 5 };

  it('returns the pressed button, and `cancelId` for Escape', async () => {
    const pressed = dialogs.message({ ...box, window: main });
    await whenShown('Three <i>uploads</i>', press('Stop'));
    expect(await pressed).toBe(1);
    const escaped = dialogs.message(box);
    await whenShown('Three', pressEscape);
    expect(await escaped).toBe(5);
  });

  it('closes when it is aborted or its window is closed', async () => {
    const abort = new AbortController();
    const aborted = dialogs.message({ ...box, signal: abort.signal });
    // The empty script only waits, so that the abort meets an open dialog.
    await whenShown('Three', '');
    abort.abort();
    expect(await aborted).toBe(5);
    const closed = dialogs.message(box);
    await whenShown('Three', '');
    desktop.windows.all().at(-1)?.close();
    expect(await closed).toBe(5);
    // Only the main window may remain: each dialog has to close its own window, however it ended.
    expect(desktop.windows.all()).toEqual([main]);
  });
});

describe('file dialog', () => {
  // The closing separator marks the path as a folder; without it, `files` would be taken as a file
  // name. It is a function because `folder` is set only in `beforeAll`.
  const start = () => join(folder, 'files', sep);
  const filters = [
    { name: 'Pictures', extensions: ['png'] },
    { name: 'All', extensions: ['*'] },
  ];

  it('chooses several files, also from another folder', async () => {
    const inFolder = dialogs.open({ defaultPath: start(), filters });
    // The expected text has the folder before the files and includes `B.PNG`, so the filter `png`
    // must ignore case. Pressing Open on a selected folder enters it instead of returning it.
    await whenShown('plans/a.pngB.PNG', select('plans') + press('Open'));
    await whenShown('c.png', select('c.png') + press('Open'));
    expect(await inFolder).toEqual([join(folder, 'files', 'plans', 'c.png')]);

    const several = dialogs.open({ defaultPath: start(), multiple: true });
    await whenShown('notes.txt', select('a.png', 'notes.txt') + press('Open'));
    expect(await several).toEqual([join(folder, 'files', 'a.png'), join(folder, 'files', 'notes.txt')]);

    const chosen = dialogs.open({ defaultPath: start(), folder: true });
    // Nothing is selected, so the answer is the shown folder itself.
    await whenShown('plans/', press('Choose folder'));
    expect(await chosen).toEqual([join(folder, 'files')]);
  });

  it('asks before it replaces a file', async () => {
    const saved = dialogs.save({ defaultPath: join(folder, 'files', 'a.png') });
    await whenShown('a.png', press('Save'));
    // Cancelling the question must lead back to the file list, not end the save.
    await whenShown('already exists', press('Cancel'));
    // Waits for `plans/`, which appears in the file list but not in the question. Setting the
    // value fires no `input` event, which is enough here because no entry is selected.
    await whenShown('plans/', `document.querySelector('input').value = 'new.png'; ${press('Save')}`);
    expect(await saved).toBe(join(folder, 'files', 'new.png'));

    const replaced = dialogs.save({ defaultPath: join(folder, 'files', 'a.png') });
    await whenShown('a.png', press('Save'));
    await whenShown('already exists', press('Replace'));
    expect(await replaced).toBe(join(folder, 'files', 'a.png'));
  });
});
