/*
 * Exercises windows end to end in a running browser. A test opens windows on a shared desktop,
 * acts on them through their own methods or through protocol commands sent with `sessionOf`, and
 * then waits for an event or polls until the effect shows. The desktop starts once for all tests,
 * while windows are destroyed after each one. Tests that end the whole browser start a desktop of
 * their own, because the shared one must survive for the others.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { AppWindow } from '../contract.ts';
import { startTestDesktop } from '../testDesktop.ts';

const PATIENCE_MS = 400;

let desktop: Awaited<ReturnType<typeof startTestDesktop>>;

// The page asks for the paths inside the event handler itself, so a path that becomes known only
// later would be logged as an empty string. It prevents `dragover` because a browser delivers a
// drop only where the drag was accepted.
beforeAll(async () => {
  desktop = await startTestDesktop(
    {
      'index.html': `<title>Page</title><input type="file" multiple><div id="target">Drop</div>
        <p id="files" data-takes-folders>Files</p><script>
        paths = [];
        const note = ({ type }, files) => paths.push([type, ...[...files].map((file) => transport.pathForFile(file))]);
        document.querySelector('input').addEventListener('change', (event) => note(event, event.target.files));
        addEventListener('dragover', (event) => event.preventDefault());
        addEventListener('drop', (event) => note(event, event.dataTransfer.files));
      </script>`,
      'other.html': '<title>Other</title>',
    },
    { pagePatienceMs: PATIENCE_MS },
  );
});

afterEach(() => {
  // Also runs after a failed test, so that the next test counts only its own windows.
  for (const window of desktop.windows.all()) window.destroy();
});
afterAll(() => desktop.stop());

/** Simulates the close button. */
function pressClose(window: AppWindow) {
  // This command runs the page's `beforeunload` handlers, among them the one of the watch script,
  // so the close can still be refused.
  return desktop.sessionOf(window).send('Page.close');
}

/**
 * Create the promise before the action that causes the event, since `once` misses anything emitted
 * earlier. It never rejects: an event that doesn't come ends in a timeout of the test.
 */
function happens(window: AppWindow, event: 'unresponsive' | 'responsive' | 'closed') {
  return new Promise<void>((resolve) => void window.once(event, resolve));
}

function pageTells(window: AppWindow, event: 'did-finish-load' | 'gone') {
  return new Promise<unknown>((resolve) => void window.page.once(event, resolve));
}

test('lets a listener refuse the close, even if nobody has used the page, and again after a reload', async () => {
  const window = await desktop.open();
  const asked = vi.fn();
  // `on` returns the function that removes the listener, which is called further down to let the
  // window close.
  const allow = window.on('close', (request) => {
    asked();
    request.prevent();
  });
  await pressClose(window);
  // The answer to the command doesn't tell whether the listener has run, so the count is polled.
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(1));
  const reloaded = pageTells(window, 'did-finish-load');
  window.page.reload();
  await reloaded;
  await pressClose(window);
  await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(2));
  // A page that still answers proves that both refusals kept it open.
  expect(await window.page.evaluate('document.title')).toBe('Page');

  allow();
  const closed = happens(window, 'closed');
  await pressClose(window);
  await closed;
  expect(window.destroyed).toBe(true);
  expect(desktop.windows.all()).not.toContain(window);
});

test('reloads a crashed page with its bridge', async () => {
  const window = await desktop.open();
  const gone = pageTells(window, 'gone');
  window.page.crash();
  expect(await gone).toMatchObject({ reason: 'crashed' });
  const reloaded = pageTells(window, 'did-finish-load');
  window.page.reload();
  await reloaded;
  expect(await window.page.evaluate('typeof transport.invoke')).toBe('function');
});

// The last column is the expected number of `browser-crashed` events.
test.each<[string, 'Browser.crash' | 'Browser.close', number]>([
  ['crashes', 'Browser.crash', 1],
  ['is asked to end', 'Browser.close', 0],
])('closes all windows when the browser %s, and reports only a crash', async (_case, command, reports) => {
  const own = await startTestDesktop();
  const crashed = vi.fn();
  own.application.on('browser-crashed', crashed);
  const window = await own.open();
  const closed = happens(window, 'closed');
  own
    .sessionOf(window)
    .send(command)
    .catch(() => {}); // The browser can't answer anymore.
  await closed;
  // Checked directly after `closed`, without polling, so a crash has to be reported no later than
  // the windows close.
  expect(crashed).toHaveBeenCalledTimes(reports);
  await own.stop();
});

test('detects a page that hangs, and can end and reload it', async () => {
  const window = await desktop.open();
  const hung = happens(window, 'unresponsive');
  // Not awaited, because the loop keeps the page's thread busy. The `catch` keeps a later
  // rejection, when the page is crashed, from counting as an unhandled error.
  window.page.evaluate('for (;;);').catch(() => {
    // This request never gets an answer.
  });
  await hung;
  // Another window must load and run scripts while the first one still loops, so a hanging page
  // may not hold up the rest.
  const other = await desktop.open('other.html');
  expect(await other.page.evaluate('document.title')).toBe('Other');
  other.destroy();

  const reloaded = pageTells(window, 'did-finish-load');
  // The crash ends the loop. The reload follows at once, without waiting for `gone`, so it also
  // has to work while the crash is still being handled.
  window.page.crash();
  window.page.reload();
  await reloaded;
  expect(await window.page.evaluate('document.title')).toBe('Page');
});

test.each([
  ['a link to another site', `location.href = 'https://elsewhere.invalid/'`, 'https://elsewhere.invalid/', true],
  ['a mail address', `location.href = 'mailto:a@example.com'`, 'mailto:a@example.com', true],
  [
    'an inner frame',
    `document.body.append(Object.assign(document.createElement('iframe'), { src: 'https://elsewhere.invalid/' }))`,
    'https://elsewhere.invalid/',
    false,
  ],
])('%s can be prevented, and the page stays', async (_case, script, url, mainFrame) => {
  const window = await desktop.open();
  const asked = vi.fn();
  // These addresses aren't loads that the program started, so the gate asks the listeners. Calling
  // `prevent` makes it refuse the request, for an inner frame as well as for the page itself.
  window.page.on('will-navigate', ({ prevent, ...request }) => {
    asked(request.url, request.mainFrame);
    prevent();
  });
  // The parentheses are needed because two of the scripts are assignments, and `void a = b` is a
  // syntax error. `void` keeps the result from being sent back.
  await window.page.evaluate(`void (${script})`);
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith(url, mainFrame));
  expect(await window.page.evaluate('document.title')).toBe('Page');
  expect(window.page.url).toBe('http://app.localhost/index.html');
});

test.each([
  ['window.open', `open('https://elsewhere.invalid/a')`],
  [
    'a link for a new window',
    `Object.assign(document.body.appendChild(document.createElement('a')), { href: 'https://elsewhere.invalid/a', target: '_blank' }).click()`,
  ],
])('%s does not open a window by itself', async (_case, script) => {
  const window = await desktop.open();
  const asked = vi.fn();
  // The mock returns undefined, so the handler never agrees to a new window.
  window.page.setWindowOpenHandler(asked);
  await window.page.evaluate(`void ${script}`);
  // The link takes the route through the watch script: `_blank` counts as another window, so the
  // click is prevented and the address is reported instead.
  await vi.waitFor(() => expect(asked).toHaveBeenCalledWith('https://elsewhere.invalid/a'));
  // A window that a page opened carries an `openerId`. Polling tolerates one that exists for a
  // moment, but it has to disappear.
  await vi.waitFor(async () => {
    const { targetInfos } = await desktop.sessionOf(window).send('Target.getTargets');
    expect(targetInfos.filter(({ openerId }) => openerId)).toEqual([]);
  });
});

test('knows the paths of chosen and dropped files when the page gets the event, also in folders', async () => {
  const window = await desktop.open();
  const picked = new Set<string>();
  // A set, because the same files are chosen once and then dropped twice.
  window.page.on('files-picked', (paths) => {
    for (const path of paths) picked.add(path);
  });
  const session = desktop.sessionOf(window);
  const files = [join(desktop.folder, 'a.txt'), join(desktop.folder, '그림.png')];
  for (const file of files) await writeFile(file, 'x');
  const { root } = await session.send('DOM.getDocument');
  const { nodeId } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input' });
  await session.send('DOM.setFileInputFiles', { files, nodeId });

  const photos = join(desktop.folder, 'photos');
  // The order matters: the expected list has `room2.png` before `room10.png`, whereas plain text
  // order would put "room10" first. `.DS_Store` is written to the folder too, but must not turn up
  // anywhere.
  const inside = ['attic/a.png', 'room2.png', 'room10.png'].map((name) => join(photos, name));
  await mkdir(join(photos, 'attic'), { recursive: true });
  for (const file of [...inside, join(photos, '.DS_Store')]) await writeFile(file, 'x');
  const dropped = [...files, photos];
  const seen = [['change', ...files]];
  await vi.waitFor(async () => expect(await window.page.evaluate('paths')).toEqual(seen));
  // An element with `data-takes-folders` receives the folder itself, so three paths. Elsewhere the
  // folder is replaced by the files inside it, at any depth: 2 + 3 = 5 paths.
  for (const [selector, paths] of [
    ['#files', dropped],
    ['#target', [...files, ...inside]],
  ] as const) {
    const { nodeId: id } = await session.send('DOM.querySelector', { nodeId: root.nodeId, selector });
    // The box starts with its top left corner. Two pixels further in, the point is surely inside
    // the element.
    const [x = 0, y = 0] = (await session.send('DOM.getBoxModel', { nodeId: id })).model.content;
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      const data = { items: [], files: dropped, dragOperationsMask: 1 };
      await session.send('Input.dispatchDragEvent', { type, x: x + 2, y: y + 2, data });
    }
    seen.push(['drop', ...paths]);
    // Waits for this drop to be logged before the next begins, so that the entries keep their
    // order.
    await vi.waitFor(async () => expect(await window.page.evaluate('paths')).toEqual(seen));
  }
  expect(picked).toEqual(new Set([...dropped, ...inside]));
  // A file made by a script has no place on the disk, which gives an empty path and not an error.
  expect(await window.page.evaluate(`transport.pathForFile(new File(['x'], 'made.txt'))`)).toBe('');
});

test('delivers a drop to the editor that appears in an empty page while the paths are requested', async () => {
  const window = await desktop.open();
  // The first `createElement` call puts a section over the whole of `main`, so the element under
  // the pointer changes in the middle of the drop. A drop sent to the original target would log
  // "main". The original function needs `call`, because it fails without its document.
  await window.page.evaluate(`(() => {
    document.body.innerHTML = '<main style="position: fixed; inset: 0"></main>';
    addEventListener('drop', ({ target }) => { receiver = target.localName; });
    // The transport creates an element for each drop, before it requests the paths.
    const { createElement } = document;
    document.createElement = (name) => {
      document.querySelector('main').innerHTML = '<section style="height: 100%"></section>';
      return createElement.call(document, name);
    };
  })()`);
  const file = join(desktop.folder, 'oak.png');
  await writeFile(file, 'x');
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await desktop.sessionOf(window).send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
  }
  await vi.waitFor(async () => expect(await window.page.evaluate('globalThis.receiver')).toBe('section'));
});

test("stays on the first page when the user presses the mouse's back button", async () => {
  const window = await desktop.open();
  const session = desktop.sessionOf(window);
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await session.send('Input.dispatchMouseEvent', { type, x: 5, y: 5, button: 'back', clickCount: 1 });
  }
  await window.page.load('other.html');
  const { entries } = await session.send('Page.getNavigationHistory');
  // The list starts with the first page, so no earlier entry, such as a blank page, exists that
  // the back button could return to.
  expect(entries.map(({ title }) => title)).toEqual(['Page', 'Other']);
});

test('gives a partition separate storage and no bridge', async () => {
  const window = await desktop.open();
  const apart = await desktop.open('other.html', { partition: 'close-recovery' });
  await apart.page.evaluate(`localStorage.setItem('choice', 'apart')`);
  // Pages of one origin normally share `localStorage`, so null shows that the partition keeps its
  // own.
  expect(await window.page.evaluate(`localStorage.getItem('choice')`)).toBeNull();
  expect(await apart.page.evaluate('typeof transport')).toBe('undefined');
});

test('blocks the parent of a modal window and closes both together', async () => {
  const parent = await desktop.open();
  await parent.page.evaluate(`clicks = 0; void addEventListener('mousedown', () => clicks++)`);
  const click = async () => {
    const press = { type: 'mousePressed', x: 5, y: 5, button: 'left', clickCount: 1 } as const;
    await desktop.sessionOf(parent).send('Input.dispatchMouseEvent', press);
    return parent.page.evaluate('clicks');
  };
  // Proves that the simulated press reaches the page. Without this, the unchanged count under the
  // modal window would mean nothing.
  expect(await click()).toBe(1);
  const modal = desktop.windows.create({ width: 300, height: 200, modal: true, parent, show: false });
  // Registered before the load, which triggers the event. The window stays hidden until then.
  modal.once('ready-to-show', () => modal.show());
  const pressed = vi.fn();
  modal.page.on('key-down', ({ key }) => pressed(key));
  await modal.page.load('other.html');
  await vi.waitFor(() => expect(modal.visible).toBe(true));
  expect(await click()).toBe(1);
  // The modal window itself must still take input. Escape types no text, so the watch script
  // reports it even without a modifier key.
  await desktop.sessionOf(modal).send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'Escape' });
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledWith('Escape'));

  parent.destroy();
  // Checked without waiting: the modal window has to be destroyed within the call that destroys
  // its parent.
  expect(modal.destroyed).toBe(true);
});

test('reports a failed load for a missing page and can load another one', async () => {
  const window = await desktop.open();
  const failed = vi.fn();
  window.page.on('did-fail-load', failed);
  // The failure arrives twice, as a rejected promise and as an event. The event is counted only
  // after the second load, so a successful load must not add another.
  await expect(window.page.load('missing.html')).rejects.toThrow('ERR_HTTP_RESPONSE_CODE_FAILURE (-379)');
  await window.page.load('other.html');
  expect(await window.page.evaluate('document.title')).toBe('Other');
  expect(failed).toHaveBeenCalledOnce();
  expect(failed).toHaveBeenCalledWith(expect.objectContaining({ mainFrame: true, code: -379 }));
});
