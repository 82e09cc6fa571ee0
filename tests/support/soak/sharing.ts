/** Work of the soak run on boards whose access changes, and on boards that a colleague edits at the same time. */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { button, textOnBoard } from '../pageActions.ts';
import type { LocalCloud } from '../program.ts';
import {
  clickIfShown,
  openBoard,
  textsOnBoard,
  undoneTextOf,
  type Work,
  waitUntilBoardIsSaved,
  writeText,
} from './works.ts';

const POLL_MS = 500;

/** Undoes a text, and only that, while the colleague edits the same board. */
export function undoneTextWork(boardId: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      await writeText(page, mark);
      await writeText(page, undoneTextOf(mark));
      const undone = textOnBoard(page, undoneTextOf(mark));
      while (await undone.isVisible()) {
        await page.keyboard.press('Control+z');
        await wait(POLL_MS);
      }
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsOnBoard(program, boardId),
  };
}

/** Starts or stops sharing the project, before its latest text is saved. */
export function sharingSwitchWork(boardId: string): Work {
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      await writeText(page, mark);
      await switchSharing(page);
      await textOnBoard(page, mark).waitFor();
      await waitUntilBoardIsSaved(page);
    },
    read: (program) => textsOnBoard(program, boardId),
  };
}

export async function switchSharing(page: Page): Promise<void> {
  await button(page, '공유').click();
  const toggle = page.getByRole('switch');
  await toggle.waitFor({ state: 'attached' });
  const isShared = await toggle.isChecked();
  await page.locator('label', { has: toggle }).click();
  // The links in the dialog have such a button, too.
  const retry = page.getByRole('alert').getByRole('button', { name: '다시 시도' }).first();
  // The switch is hidden while the program works, and after a failure.
  const isSharedNow = () => toggle.isChecked({ timeout: POLL_MS }).catch(() => isShared);
  while ((await isSharedNow()) === isShared) {
    // The program asks before it stops sharing, also after a failure.
    await clickIfShown(button(page, '공유 끄기'));
    await clickIfShown(retry);
    await wait(POLL_MS);
  }
  await page.keyboard.press('Escape');
}

/** The owner removes the account from the board, and then invites it again. */
export function invitedAgainWork(cloud: LocalCloud, { boardId, userId }: { boardId: string; userId: string }): Work {
  const join = () => cloud.sql("select internal.join_board($1, $2, 'reviewer', $3)", [boardId, userId, randomUUID()]);
  return {
    async add(computer, mark) {
      await join(); // A killed program may have left it without access.
      const page = await computer.page();
      await openBoard(page, boardId);
      await writeText(page, mark);
      await waitUntilBoardIsSaved(page);
      await cloud.sql("update board_memberships set status = 'revoked' where board_id = $1", [boardId]);
      await page.getByText('더 이상 접근할 수 없어요').waitFor();
      await join();
      await openBoard(page, boardId);
      await textOnBoard(page, mark).waitFor();
    },
    async read(program) {
      await join();
      return textsOnBoard(program, boardId);
    },
  };
}
