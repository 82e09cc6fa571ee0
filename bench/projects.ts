/** Lists, opens and saves boards through the project service, compared with plain queries for the same rows. */
import { readStoredNodes } from '../src/main/services/ai/jobs/storedNodes.ts';
import { register } from '../src/main/services/project/projectService.ts';
import { createFakeChannels } from '../src/main/services/window/fakeWindow.ts';
import { authSessionProvider } from '../src/main/supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext } from '../src/main/supabase/userDataClient.ts';
import type { BoardDataClient } from '../src/shared/board/saving/boardDataClient.ts';
import { saveBoardRowWithCas } from '../src/shared/board/saving/boardSaveCas.ts';
import { openAccount } from './account.ts';
import { type Measured, median, timed } from './table.ts';

const BOARDS = 200;
const NODES = 2_000;
const ROUNDS = 9;
const NAMES = {
  list: `list of ${BOARDS} boards`,
  open: `open a board of ${NODES} nodes`,
  save: `save a board of ${NODES} nodes`,
  prove: 'find one AI result on that board',
} as const;

export async function measureProjects(): Promise<Measured[]> {
  const { cloud, userId } = await openAccount();
  const fake = createFakeChannels();
  // The handlers have to be registered before the first call below.
  register(fake.channels);
  // Adds the signed-in user to each request, so the callers only pass what differs.
  const call = (channel: string, input: object) => fake.call(channel, { expectedUserId: userId, ...input }, undefined);
  // Lays the nodes out in rows of 50. Node 123 is in column 23 of row 2, at x 4600 and y 240.
  const nodes = Array.from({ length: NODES }, (_, index) => ({
    id: `node_${index}`,
    type: 'textNode',
    position: { x: (index % 50) * 200, y: Math.floor(index / 50) * 120 },
    data: { textHtml: `<p>Oak panel ${index}</p>`, locked: false },
  }));
  // The boards below are created in this project, so it comes first.
  await call('project:create-catalog', { projectId: 'proj_default', name: '__default__' });
  for (let index = 0; index < BOARDS; index += 1) {
    // Only board_0 gets the 2,000 nodes. The other 199 boards are empty and just fill the list.
    const board = { id: `board_${index}`, name: `Board ${index}`, nodes: index === 0 ? nodes : [] };
    await call('board:create', { projectId: 'proj_default', board });
  }
  const context = await getUserScopedDataContext();
  if (!('client' in context)) throw new Error('Nobody is signed in.');
  const client = context.client as unknown as BoardDataClient;

  // The first save expects revision 0, and each later one expects the revision that the save
  // before it returned. Saves therefore have to run one after another: two at once would expect
  // the same revision.
  let revision = 0;
  const save = async () => {
    const place = { userId, projectId: 'proj_default', boardId: 'board_0', expectedRevision: revision };
    revision = (await saveBoardRowWithCas(client, { ...place, row: { canvas_id: 'cv1_board_0', nodes_json: nodes } }))
      .revision;
  };
  // Serialized once and outside the timed part, so the plain update is measured without this step.
  const body = JSON.stringify(nodes);
  // Each entry holds the measured call first and the plain query second. The loop below relies on
  // that order, and the keys have to match those of NAMES, which supplies the titles.
  const work = {
    list: [
      () => call('project:get-all', {}),
      () => context.client.from('boards').select('id,name,updated_at,revision,node_count').eq('user_id', userId),
    ],
    open: [
      () => call('project:get-board-detail', { boardId: 'board_0', projectId: 'proj_default', forceRemote: true }),
      () => context.client.from('board_canvases').select('*').eq('board_id', 'board_0'),
    ],
    save: [
      save,
      () => cloud.sql('update public.board_canvases set nodes_json = $1::jsonb where board_id = $2', [body, 'board_0']),
    ],
    prove: [
      () => readStoredNodes(authSessionProvider.captureAccountScope(), 'board_0', 'node_7'),
      () => context.client.from('boards').select('id').eq('id', 'board_0'),
    ],
  } as const;
  const rows: Measured[] = [];
  for (const [what, [ours, bare]] of Object.entries(work)) {
    const times = { ours: [] as number[], bare: [] as number[] };
    for (let round = 0; round < ROUNDS; round += 1) {
      // The await inside is needed because a query of the client is sent only when something waits
      // for it. Both sides are wrapped in the same way, and void drops the rows.
      times.bare.push(await timed(async () => void (await bare())));
      times.ours.push(await timed(async () => void (await ours())));
    }
    rows.push({
      what: NAMES[what as keyof typeof NAMES],
      ours: median(times.ours),
      bare: median(times.bare),
      unit: 'ms',
    });
  }
  return rows;
}
