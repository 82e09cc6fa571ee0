/**
 * Measures the memory of all processes on the first screen and after some work, compared with a bare browser that
 * shows an empty page and a bare Node process.
 */
import { spawn } from 'node:child_process';
import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { pause } from '../src/shared/async/pause.ts';
import { button, dropFiles, writeOnBoard } from '../tests/support/pageActions.ts';
import { type Program, signUp, startProgram } from '../tests/support/program.ts';
import { textNodes } from './board/textNodes.ts';
import { makeBareProfile, openEmptyPage } from './emptyPage.ts';
import { memoryOfProcessTree } from './processMemory.ts';
import type { Measured } from './table.ts';

const PROJECTS = 20;
/** How many times each project is opened. */
const ROUNDS = 2;
/** Browsers and Node free unused memory only after some seconds. */
const SETTLED_MS = 20_000;
/** How long a user looks at a board at least. */
const LOOK_MS = 1_500;
const PHOTO = { width: 2400, height: 1600, channels: 3 } as const;

export async function measureMemory(): Promise<Measured[]> {
  if (process.platform !== 'linux') return [];
  const bare = (await measureBareBrowser()) + (await measureBareNode());
  const program = await startProgram();
  const page = await program.page('main');
  const firstScreen = await settledMemoryOf(Number(program.process.pid));
  await workOnProjects(program, page);
  // While the automation is connected, the browser keeps everything that the page has loaded.
  await page.context().browser()?.close();
  const afterWork = await settledMemoryOf(Number(program.process.pid));
  await program.quit();
  return [
    { what: 'first screen', ours: firstScreen, bare, unit: 'MB', goal: 1.5 },
    { what: `after work on ${PROJECTS} projects`, ours: afterWork, bare, unit: 'MB', goal: 1.5 },
  ];
}

async function settledMemoryOf(pid: number): Promise<number> {
  await pause(SETTLED_MS);
  return memoryOfProcessTree(pid);
}

async function measureBareBrowser(): Promise<number> {
  const { pid, close } = await openEmptyPage(makeBareProfile());
  return settledMemoryOf(pid).finally(close);
}

async function measureBareNode(): Promise<number> {
  const node = spawn(process.execPath, ['--eval', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
  return settledMemoryOf(Number(node.pid)).finally(() => node.kill('SIGKILL'));
}

async function workOnProjects(program: Program, page: Page): Promise<void> {
  await page.setViewportSize({ width: 1400, height: 900 });
  const { userId: expectedUserId } = await signUp(program, { email: 'work@example.com', password: 'correct horse 1' });
  const projectId = 'proj_default';
  await program.invoke('project:create-catalog', { expectedUserId, projectId, name: '__default__' });
  for (let index = 0; index < PROJECTS; index += 1) {
    const board = { id: `board_${index}`, name: `House ${index}`, nodes: textNodes(60) };
    await program.invoke('board:create', { expectedUserId, projectId, board });
  }
  await page.reload();
  const home = page.locator('[data-entry="0"]');
  await home.waitFor();
  const photo = join(makeTestFolder('tarvexbrd-work'), 'photo.jpg');
  // When started as root, the browser runs as another user, who must be able to read the dropped files.
  await chmod(join(photo, '..'), 0o755);
  for (let index = 0; index < PROJECTS * ROUNDS; index += 1) {
    const background = { r: (index * 6) % 255, g: 120, b: 90 };
    await writeFile(
      photo,
      await sharp({ create: { ...PHOTO, background } })
        .jpeg()
        .toBuffer(),
    );
    await page.evaluate(
      (id) => {
        location.hash = `#/board?id=${id}`;
      },
      `board_${index % PROJECTS}`,
    );
    await page.locator('.react-flow__viewport').waitFor({ state: 'attached' });
    await pause(LOOK_MS);
    await dropFiles(page, [photo], { x: 700, y: 450 });
    await pause(LOOK_MS);
    await page.keyboard.press('Escape');
    await writeOnBoard(page, `Note ${index}`, 300, 500);
    await button(page, '홈으로').click();
    await home.waitFor();
  }
}
