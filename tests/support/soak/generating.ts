/** Images that the AI creates, also while the program is closed. */
import { setTimeout as wait } from 'node:timers/promises';
import { type BoardItem, nodesOn } from '../carriedItems/items.ts';
import type { LocalCloud } from '../program.ts';
import { clickIfShown, freePlace, nodesOf, openBoard, textsIn, type Work } from './works.ts';

const POLL_MS = 500;
const ARRIVAL_LIMIT_MS = 120_000;

/** The work is saved as soon as the server has accepted the job. The image must arrive, whatever happens next. */
export function generatedImageWork(cloud: LocalCloud, boardId: string): Work {
  const findJobs = (mark: string) =>
    cloud.sql('select job_id from api.job_requests where strpos(body::text, $1) > 0', [mark]);
  return {
    async add(computer, mark) {
      const page = await computer.page();
      await openBoard(page, boardId);
      const { x, y } = await freePlace(page);
      await page.mouse.click(x, y);
      await page.keyboard.press('g');
      await page.getByRole('textbox', { name: '장면 설명' }).fill(mark);
      await page.keyboard.press('Enter');
      const form = page.getByRole('form', { name: '이미지 만들기' });
      await form.getByRole('button', { name: '닫기' }).click();
      const retry = page.locator('.react-flow__node').getByRole('button', { name: '다시 시도' }).first();
      while ((await findJobs(mark)).length === 0) {
        await clickIfShown(retry);
        await wait(POLL_MS);
      }
    },
    /** The program adds the results while the board is open. */
    async putAway(computer) {
      await openBoard(await computer.page(), boardId);
      const accepted = (await cloud.sql<{ id: string }>('select id from jobs')).map(({ id }) => id);
      const isWaiting = ({ data }: BoardItem) => data.isGhost === true && accepted.includes(String(data.jobId));
      for (const endAt = Date.now() + ARRIVAL_LIMIT_MS; Date.now() < endAt; await wait(POLL_MS)) {
        if (!(await nodesOn(cloud, boardId)).some(isWaiting)) return;
      }
    },
    async read(program) {
      const nodes = await nodesOf(program, boardId);
      return nodes.flatMap(({ data }) => (data.assetId ? textsIn(data).join(' ') : []));
    },
  };
}
