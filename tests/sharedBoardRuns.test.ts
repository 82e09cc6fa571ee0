/**
 * Two people edit a shared board or a team board in a random order. In the end, both screens and the server are equal, even if the mice
 * rest. `scripts/soakSharedBoard.ts` runs it for longer.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test, vi } from 'vitest';
import type { CloudControl } from '../cloud/contract.ts';
import { startCloud } from '../cloud/start.ts';
import { createTeamBoard } from './support/aiResults.ts';
import { openLiveBoard } from './support/liveBoard.ts';
import { shareNewBoard } from './support/sharedBoard.ts';
import { RUN_NODES, runOnSharedBoard } from './support/sharedBoardRun.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';

/**
 * The defaults run seeds 1 and 2 with 40 steps each, which covers one shared and one team board.
 * With `TEST_SEED=5` and `TEST_SEEDS=3`, the seeds are 5, 6 and 7.
 */
const FIRST_SEED = Number(process.env.TEST_SEED ?? 1);
const SEEDS = Number(process.env.TEST_SEEDS ?? 2);
const STEPS = Number(process.env.TEST_STEPS ?? 40);

const folder = mkdtempSync(join(tmpdir(), 'shared-board-runs-'));
let cloud: CloudControl;

beforeAll(async () => {
  // Only these two levels are silenced, so the summary that each run prints with `console.log`
  // stays visible.
  for (const method of ['info', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  cloud = await startCloud({ folder: join(folder, 'cloud') });
  connectToCloud(cloud, join(folder, 'data'));
});
afterAll(async () => {
  await cloud.stop();
  rmSync(folder, { recursive: true });
});

test.each(Array.from({ length: SEEDS }, (_, index) => FIRST_SEED + index))('seed %i', async (seed) => {
  const [mina, jun] = [await signInAs(cloud, 'mina@example.com'), await signInAs(cloud, 'jun@example.com')];
  // Even seeds use a team board and odd seeds a board shared with one person.
  const isOfTeam = seed % 2 === 0;
  const boardId = `${isOfTeam ? 'teamboard' : 'board'}_run_${seed}`;
  if (isOfTeam) {
    await createTeamBoard(cloud, { userId: mina.user.id, boardId, name: 'House' });
    // All seeds use the same cloud, so Jun is already a member when a second even seed runs.
    await cloud.sql("insert into organization_members values ('org_1', $1, 'editor') on conflict do nothing", [
      jun.user.id,
    ]);
    // The starting nodes go directly into the row, which must happen before anybody opens the
    // board. The other branch passes them when it creates the board.
    await cloud.sql('update board_canvases set nodes_json = $2 where board_id = $1', [
      boardId,
      JSON.stringify(RUN_NODES),
    ]);
  } else {
    await shareNewBoard(cloud, mina, boardId, RUN_NODES);
    await cloud.sql(
      'insert into board_memberships (board_id, member_user_id, source_invite_id) values ($1, $2, gen_random_uuid())',
      [boardId, jun.user.id],
    );
  }
  const programs = [await openLiveBoard(mina, boardId), await openLiveBoard(jun, boardId)] as const;
  try {
    const failedRequests = await runOnSharedBoard({ cloud, programs, seed: String(seed), steps: STEPS });
    console.log(`Seed ${seed}, ${isOfTeam ? 'team' : 'shared'} board: ${failedRequests} requests have failed.`);
  } finally {
    // Both programs leave even after a failed run, so the next seed starts without their
    // connections.
    await Promise.all(programs.map(({ leave }) => leave()));
  }
});
