/** Work of the soak run that moves items to another board, and copies, deletes and restores whole projects. */
import { createHash } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { boxWhenStill } from '../pageActions.ts';
import { openBoard, textsOnBoard, type Work, waitUntilBoardIsSaved, writeText } from './works.ts';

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

/** Copies of a project that are moved to the trash and restored. */
export function restoredProjectWork(sourceBoardId: string, expectedUserId: string): Work {
  /** The same mark has the same id, so that repeated requests make no second copy. */
  const idOf = (mark: string) => `board_${createHash('sha256').update(mark).digest('hex').slice(0, 32)}`;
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

async function untilDone(request: () => Promise<{ success: boolean }>): Promise<void> {
  while (!(await request()).success) await wait(RETRY_MS);
}
