/**
 * Opens the canvas of the board alone in a browser, without the main process. Tests control it with mouse and keyboard.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { build, preview } from 'vite';
import { locateBrowser } from '../../src/desktop/browser/locateBrowser.ts';
import type { BoardCanvasCore } from '../../src/renderer/board/canvas/canvas.ts';
import type { BoardContent, BoardNode } from '../../src/shared/board/model.ts';

/**
 * This exists in the page and not in the Node process, so it can be read only inside callbacks
 * that Playwright runs in the browser.
 */
declare global {
  var boardLab: BoardCanvasCore;
}

export interface BoardLab {
  /** `board` selects one of the test boards: "large", "empty", or the default one. */
  open(board?: string): Promise<LabPage>;
  /**
   * Ends the browser with all pages that are still open in it, then the server and the built
   * files.
   */
  close(): Promise<void>;
}

/**
 * Derived from what `openPage` returns, so a helper added there is available to tests without
 * another declaration.
 */
export type LabPage = Awaited<ReturnType<typeof openPage>>;

/**
 * Builds the app into a temporary folder, serves it and launches one browser, which all calls of
 * `open` share.
 */
export async function startBoardLab(): Promise<BoardLab> {
  const configFile = resolve(import.meta.dirname, '../../vite.config.ts');
  const outDir = await mkdtemp(join(tmpdir(), 'tarvexbrd-board-lab-'));
  // Only development builds include the test page.
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = 'development';
  await build({ configFile, logLevel: 'error', build: { outDir, emptyOutDir: true, minify: false } });
  process.env.NODE_ENV = NODE_ENV;
  // Port 0 lets the system choose a free port, so the address is known only once the server runs.
  const server = await preview({ configFile, build: { outDir }, preview: { port: 0, strictPort: false } });
  const browser = await chromium.launch({ executablePath: locateBrowser() });
  const address = server.resolvedUrls?.local[0] ?? '';
  return {
    open: (board = '') => openPage(browser, `${address}?mode=board-lab&board=${board}`),
    async close() {
      // The server reads from `outDir`, so the folder goes last.
      await browser.close();
      await server.close();
      await rm(outDir, { recursive: true, force: true });
    },
  };
}

async function openPage(browser: Browser, address: string) {
  // Each page gets a context of its own, so storage does not carry over from one opened board to
  // the next.
  const context = await browser.newContext({
    viewport: { width: 1400, height: 900 },
    locale: 'ko',
    permissions: ['clipboard-read', 'clipboard-write'],
  });
  context.setDefaultTimeout(120_000); // A busy computer can be many times slower than an idle one.
  const page: Page = await context.newPage();
  const failures: string[] = [];
  // Registered before `goto`, so that errors during loading are recorded too.
  page.on('pageerror', (error) => failures.push(error.message));
  await page.goto(address);
  // The global is undefined until the script of the page has set it. The optional chaining makes
  // that count as "not yet" instead of an error.
  await page.waitForFunction(() => globalThis.boardLab?.state.getState().isShown);
  // Wait until the board has stopped moving to its initial position.
  await page.waitForFunction(() => !globalThis.boardLab.state.getState().isMoving, null, { polling: 200 });

  const content = (): Promise<BoardContent> => page.evaluate(() => globalThis.boardLab.content());
  // Returns window pixels, as the mouse needs them, not board units. At zoom 0.5, an item 300 wide
  // has a width of 150, and `middleOf` adds 75 to its x. The ID is passed as an argument because
  // the callback can't see variables of this process.
  const rectOf = (id: string) =>
    page.evaluate((nodeId) => {
      const { state, viewport } = globalThis.boardLab;
      const item = state.getState().scene.byId.get(nodeId);
      if (!item) throw new Error(`No node ${nodeId}`);
      const { zoom } = viewport.get();
      return { ...viewport.toWindow(item), width: item.width * zoom, height: item.height * zoom };
    }, id);

  const middleOf = async (id: string) => {
    const { x, y, width, height } = await rectOf(id);
    return { x: x + width / 2, y: y + height / 2 };
  };

  return {
    page,
    /** The messages of all uncaught errors of the page. */
    failures,
    content,
    rectOf,
    async node(id: string): Promise<BoardNode> {
      const node = (await content()).nodes.find((candidate) => candidate.id === id);
      if (!node) throw new Error(`No node ${id}`);
      return node;
    },
    middleOf,
    async click(id: string) {
      const { x, y } = await middleOf(id);
      await page.mouse.click(x, y);
    },
    // `by` is in window pixels. The mouse moves in six steps: from x 100 by 60, it passes 110, 120
    // and 130, then 140, 150 and 160. The board therefore sees a movement and not a single jump.
    async drag(from: { x: number; y: number }, by: { x: number; y: number }) {
      await page.mouse.move(from.x, from.y);
      await page.mouse.down();
      await page.mouse.move(from.x + by.x / 2, from.y + by.y / 2, { steps: 3 });
      await page.mouse.move(from.x + by.x, from.y + by.y, { steps: 3 });
      await page.mouse.up();
    },
    selected: () => page.evaluate(() => [...globalThis.boardLab.state.getState().selection.nodes]),
    // Closes this page only. The browser and the server stay available for the next `open`.
    close: () => context.close(),
  };
}
