/*
 * Tests the program's own file dialog for file fields, with scripted answers in place of a dialog,
 * and the filters derived from the `accept` attribute. The first test clicks a real field in a
 * headless browser and reads from the page what arrived there.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createReadableCopies } from '../browser/readableCopies.ts';
import { startTestDesktop } from '../testDesktop.ts';
import { filtersOf, followFileChoosers } from './fileChooser.ts';

const FIELD = `<input type=file accept=".txt" onchange="files[0].text().then((text) => { heard = text + ' ' + files[0].name })"
  oncancel="heard = 'cancelled'"><script>heard = ''</script>`;

let desktop: Awaited<ReturnType<typeof startTestDesktop>>;
beforeAll(async () => {
  desktop = await startTestDesktop({ 'index.html': FIELD });
});
afterAll(() => desktop.stop());

/** Only root can change the owner of files. */
const isRoot = process.getuid?.() === 0;

it.runIf(isRoot)(
  'gives the page a readable copy of a file that the browser cannot read, and reports a cancelled choice',
  async () => {
    const folder = join(desktop.folder, 'private');
    // These modes shut out everyone but root, so the browser's user can reach the file only
    // through a copy.
    await mkdir(folder, { mode: 0o700 });
    const plan = join(folder, '평면도.txt');
    await writeFile(plan, 'Oak', { mode: 0o600 });
    const window = await desktop.open();
    // The first choice picks the file, the second picks nothing, which counts as cancelled.
    const answers = [[plan], []];
    const files = createReadableCopies({ uid: 65_534, gid: 65_534 });
    const session = desktop.sessionOf(window);
    followFileChoosers(session, window, { ask: async () => answers.shift() ?? [], files });
    const choose = async () => {
      await session.send('Runtime.evaluate', {
        expression: "heard = ''; document.querySelector('input').click()",
        userGesture: true,
      });
      // `heard` was emptied before the click, so any other value comes from this choice.
      await expect.poll(() => window.page.evaluate('heard')).not.toBe('');
      return window.page.evaluate('heard');
    };
    expect(await choose()).toBe('Oak 평면도.txt');
    expect(await choose()).toBe('cancelled');
  },
);

// Two filters mean the named types followed by all files. One means all files alone, because a
// type is unknown, such as `model/gltf-binary`, or none is named.
it.each([
  ['image/*,.pdf', ['png', 'pdf'], 2],
  ['.glb,.GLTF', ['glb', 'gltf'], 2],
  ['image/*,model/gltf-binary', ['*'], 1],
  ['', ['*'], 1],
])('offers the files that "%s" names', (accept, extensions, count) => {
  const filters = filtersOf(accept);
  expect(filters).toHaveLength(count);
  expect(filters[0]?.extensions).toEqual(expect.arrayContaining(extensions));
});
