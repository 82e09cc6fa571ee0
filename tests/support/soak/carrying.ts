/** Work of the soak run that moves items to another board, and copies, deletes and restores whole projects. */
import { createHash } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { nodesOn } from '../carriedItems/items.ts';
import { boxWhenStill, button, textOnBoard } from '../pageActions.ts';
import type { Program } from '../program.ts';
import { openAddress } from './computer.ts';
import { switchSharing } from './sharing.ts';
import {
  clickIfShown,
  openBoard,
  textsIn,
  textsOnBoard,
  type Work,
  waitUntilBoardIsSaved,
  writeText,
} from './works.ts';

const RETRY_MS = 2_000;

/** Texts that are written on one board, and then copied or cut and pasted on the other one. */
export function carryWork(key: 'c' | 'x', { from, to }: { from: string; to: string }): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, from);
      await writeText(page, mark);
      const text = page.locator('[data-board-canvas]').getByText(mark);
      const { x, y, width, height } = await boxWhenStill(text);
      await page.mouse.click(x + width / 2, y + height / 2);
      await page.keyboard.press(`Control+${key}`);
      if (key === 'x') await text.waitFor({ state: 'detached' });
      await openBoard(page, to);
      await page.keyboard.press('Control+v');
      await text.waitFor();
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsOnBoard(program, to),
  };
}

/** The same mark has the same id, so that repeated requests make no second copy. */
const idOf = (mark: string) => `board_${createHash('sha256').update(mark).digest('hex').slice(0, 32)}`;

/** Copies of a project that are moved to the trash and restored. */
export function restoredProjectWork(sourceBoardId: string, expectedUserId: string): Work {
  return {
    async add({ program }, mark) {
      const boardId = idOf(mark);
      const account = { expectedUserId, expectedAccountScope: { userId: expectedUserId, generation: 1 } };
      const copy = { expectedUserId, sourceBoardId, title: mark, newBoardId: boardId };
      await untilDone(() => program.invoke('project:duplicate', copy));
      await untilDone(() => program.invoke('project:delete-board', { expectedUserId, boardId }));
      await untilDone(async () => {
        const listed = await program.invoke('personal-board-trash:list', account);
        if (!listed.success) return listed;
        const board = listed.receipt.boards.find((one) => one.boardId === boardId);
        // Without an entry, the answer to an earlier request was lost.
        if (!board) return { success: true };
        const step = { ...account, boardId, expectedLifecycleVersion: board.lifecycleVersion };
        return program.invoke('personal-board-trash:restore', step);
      });
    },
    async read(program) {
      const folders = await program.invoke('project:get-all', { forceRemote: true });
      if (!Array.isArray(folders)) throw new Error(`The projects can't be read: ${JSON.stringify(folders)}`);
      const copies = folders.flatMap(({ boards }) => boards).filter(({ name }) => /^\[.*\]$/.test(String(name)));
      const isWhole = async (id: string) => (await textsOnBoard(program, id)).length > 0;
      const whole = await Promise.all(copies.map(async ({ id, name }) => ((await isWhole(id)) ? String(name) : [])));
      return whole.flat();
    },
  };
}

interface Template {
  boardId: string;
  userId: string;
}

/** Opens a new project with one text, and adds the mark. */
async function writeInNewProject(
  { program, page }: { program: Program; page: Page },
  template: Template,
  mark: string,
) {
  const boardId = idOf(mark);
  const { boardId: sourceBoardId, userId: expectedUserId } = template;
  const copy = { expectedUserId, sourceBoardId, title: boardId, newBoardId: boardId };
  await untilDone(() => program.invoke('project:duplicate', copy));
  // The window has not listed the new project yet.
  await page.reload();
  await openBoard(page, boardId);
  await writeText(page, mark);
  return boardId;
}

/** Reads the projects whose names contain this. */
async function textsInProjects(program: Program, addition: string): Promise<string[]> {
  const folders = await program.invoke('project:get-all', { forceRemote: true });
  if (!Array.isArray(folders)) throw new Error(`The projects can't be read: ${JSON.stringify(folders)}`);
  const found = folders.flatMap(({ boards }) => boards).filter(({ name }) => String(name).includes(addition));
  return (await Promise.all(found.map(({ id }) => textsOnBoard(program, id)))).flat();
}

/** Projects that are duplicated in the list before their latest text is saved, or right after sharing was started. */
export function duplicatedProjectWork(template: Template, { isShared = false } = {}): Work {
  return {
    async add({ program }, mark) {
      const page = await program.page('main');
      const boardId = await writeInNewProject({ program, page }, template, mark);
      if (isShared) await switchSharing(page);
      const project = page.getByRole('link', { name: boardId }).first();
      await openAddress(page, '#/home', project);
      await duplicate(project, {
        entry: '복제',
        notice: page.getByText(/^프로젝트를 복제했어요\.(?!\s*아직)/),
        discard: () => program.cloud.sql('update boards set deleted_at = now() where copied_from = $1', [boardId]),
      });
    },
    read: (program) => textsInProjects(program, ' 복사본'),
  };
}

/** Boards that are duplicated in their project before their latest text is saved. */
export function duplicatedBoardWork(template: Template): Work {
  return {
    async add({ program }, mark) {
      const page = await program.page('main');
      const boardId = await writeInNewProject({ program, page }, template, mark);
      const project = page.getByRole('link', { name: boardId }).first();
      await openAddress(page, '#/home', project);
      await project.click();
      const board = page.getByRole('link', { name: template.boardId, exact: true });
      await duplicate(board, {
        entry: '보드 복제',
        notice: page.getByText('보드를 복제했어요.'),
        discard: () =>
          program.cloud.sql(
            "update board_canvases set deleted_at = now() where board_id = $1 and name like '% 복사본%'",
            [boardId],
          ),
      });
    },
    async read({ cloud, invoke }) {
      const { user } = await invoke('auth:get-session');
      const copies = await cloud.sql<{ nodes: object[] }>(
        `select nodes_json as nodes from board_canvases c join boards b on b.id = c.board_id
         where b.user_id = $1 and c.deleted_at is null and c.name like '% 복사본%'`,
        [user?.id],
      );
      return copies.flatMap(({ nodes }) => nodes.map((node) => textsIn(node).join(' ')));
    },
  };
}

/** Tries again until the copy is complete. */
async function duplicate(
  item: Locator,
  { entry, notice, discard }: { entry: string; notice: Locator; discard: () => Promise<unknown> },
): Promise<void> {
  const page = item.page();
  const retry = retryButton(page);
  const copying = page.getByText(/^(프로젝트를 복제|보드를 복사)하는 중$/);
  const warning = page.getByRole('status').filter({ hasText: '변경은 빠져 있어요' }).first();
  while (!(await notice.isVisible())) {
    if (await retry.isVisible()) await retry.click();
    else {
      await item.click({ button: 'right' });
      await page.getByRole('menuitem', { name: entry }).click();
    }
    // Otherwise, the notice of the failure is still visible after a retry, and the next click makes another copy.
    await copying.waitFor({ state: 'hidden' });
    await notice.or(retry).or(warning).first().waitFor();
    if (!(await warning.isVisible())) continue;
    await discard();
    await warning.getByRole('button').last().click();
  }
}

/** The button in the notice of a failed change. */
const retryButton = (page: Page) =>
  page.getByRole('alert').filter({ hasText: '변경하지 못했어요' }).getByRole('button', { name: '다시 시도' });

/** Texts that two computers have moved, and that are kept in both versions. */
export function keptVersionWork(template: Template): Work {
  return {
    async add({ program }, mark) {
      const page = await program.page('main');
      const boardId = await writeInNewProject({ program, page }, template, mark);
      await waitUntilBoardIsSaved(page);
      const moved = (await nodesOn(program.cloud, boardId)).map((node) => ({ ...node, position: { x: 0, y: 0 } }));
      await program.cloud.sql('update board_canvases set nodes_json = $2 where board_id = $1', [
        boardId,
        JSON.stringify(moved),
      ]);
      await program.cloud.sql('update boards set revision = revision + 1 where id = $1', [boardId]);
      await page.keyboard.press('Control+a');
      await page.keyboard.press('ArrowRight');
      await button(page, '새 프로젝트로 저장').click();
      while (page.url().includes(boardId)) {
        await clickIfShown(retryButton(page));
        await wait(RETRY_MS);
      }
      await textOnBoard(page, mark).waitFor();
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsInProjects(program, ' (내 버전)'),
  };
}

async function untilDone(request: () => Promise<{ success: boolean }>): Promise<void> {
  while (!(await request()).success) await wait(RETRY_MS);
}
