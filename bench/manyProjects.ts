/** Compares the time until the home screen shows its projects between a long list and a short one. */
import { type Program, signUp, startLocalCloud, startProgram } from '../tests/support/program.ts';
import { type Measured, median } from './table.ts';

const SIZES = { few: 5, many: 500 } as const;
type Size = keyof typeof SIZES;
const FIRST_PROJECT = '[data-entry="0"]';
const ROUNDS = 5;
/** How long it takes until the lists from the server have arrived and are cached for the next start. */
const SETTLED_MS = 4_000;

export async function measureManyProjects(): Promise<Measured[]> {
  const cloud = await startLocalCloud();
  const programs = { few: await startProgram({ cloud }), many: await startProgram({ cloud }) };
  const times = { few: [] as number[], many: [] as number[] };
  for (const size of Object.keys(SIZES) as Size[]) {
    await createProjects(programs[size], size);
    await noteFirstProject(programs[size]);
  }
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const size of Object.keys(SIZES) as Size[]) {
      const time = await openHome(programs[size]);
      // The first round only fills the cache.
      if (round > 0) times[size].push(time);
    }
  }
  for (const program of Object.values(programs)) await program.quit();
  await cloud.stop();
  return [
    { what: 'until projects are shown', ours: median(times.many), bare: median(times.few), unit: 'ms', goal: 1.2 },
  ];
}

async function openHome(program: Program): Promise<number> {
  const page = await program.page('main');
  await page.reload();
  await page.locator(FIRST_PROJECT).waitFor();
  const time = await page.evaluate(() => performance.getEntriesByName('projects shown')[0]?.startTime);
  await page.waitForTimeout(SETTLED_MS);
  return Number(time);
}

/** Notes the time in the page, because `waitFor` checks only every few hundred milliseconds. */
async function noteFirstProject(program: Program): Promise<void> {
  const page = await program.page('main');
  await page.addInitScript((selector) => {
    new MutationObserver((_changes, observer) => {
      if (!document.querySelector(selector)) return;
      performance.mark('projects shown');
      observer.disconnect();
    }).observe(document, { childList: true, subtree: true });
  }, FIRST_PROJECT);
}

async function createProjects(program: Program, size: Size): Promise<void> {
  const { userId } = await signUp(program, { email: `${size}@example.com`, password: 'correct horse 1' });
  const [expectedUserId, projectId, id] = [userId, `proj_${size}`, `board_${size}`];
  await program.invoke('project:create-catalog', { expectedUserId, projectId, name: '__default__' });
  await program.invoke('board:create', { expectedUserId, projectId, board: { id, name: 'House', nodes: [] } });
  const copies = [
    `insert into boards select (jsonb_populate_record(b, jsonb_build_object('id', b.id || n))).*
     from boards b, generate_series(2, $2::int) n where b.id = $1`,
    `insert into board_canvases select (jsonb_populate_record(c, jsonb_build_object('id', c.id || n, 'board_id', $1 || n))).*
     from board_canvases c, generate_series(2, $2::int) n where c.board_id = $1`,
  ];
  for (const copy of copies) await program.cloud.sql(copy, [id, SIZES[size]]);
}
