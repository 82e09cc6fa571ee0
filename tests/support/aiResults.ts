/**
 * Simulates a computer that was killed right after it had started AI jobs of every kind: the board contains their
 * placeholders, the server has the jobs, and no other computer knows them.
 */
import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { PENDING_LAYER_SCHEMA } from '../../src/shared/layers/layerStack.ts';
import type { LocalCloud, Program } from './program.ts';

/**
 * The list exists at run time for loops over the kinds, and the type below is derived from it, so
 * a new kind is added only here.
 */
export const BOARD_KINDS = ['private', 'shared', 'team'] as const;
export type BoardKind = (typeof BOARD_KINDS)[number];

const SIZE = { width: 400, height: 300 };
const PHOTO_NODE = 'photo';
/**
 * Used in the picture and in the mask, so that the white part of the mask covers exactly the
 * chair.
 */
const CHAIR = 'x="140" y="90" width="120" height="150"';
/**
 * 20 stripes at a distance of 20 fill the width of 400, from x = 0 to x = 380.
 */
const STRIPES = Array.from({ length: 20 }, (_, i) => `<rect x="${i * 20}" width="9" height="300" fill="#b8b0a4"/>`);
const ROOM = `<rect width="100%" height="100%" fill="#ddd"/>${STRIPES.join('')}<rect ${CHAIR} fill="#a33"/>`;
/**
 * A rectangle without a fill is black in SVG, so everything except the chair is black.
 */
const MASK = `<rect width="100%" height="100%"/><rect ${CHAIR} fill="#fff"/>`;
/**
 * The ids are those of the rows that createTeamBoard inserts. They have to be changed together.
 */
export const TEAM = { ownerScope: 'organization', organizationId: 'org_1', projectId: 'teamproj_1' } as const;

/**
 * The ids are chosen here and not by the server, because the board has to name a job before it is
 * sent.
 */
interface StartedJob {
  jobId: string;
  tempTaskId: string;
  route: string;
  body: object;
}

export interface StartedBoard {
  /**
   * The order matters: findProblems treats the last job as the layer and the others as nodes of
   * their own.
   */
  boardId: string;
  jobIds: readonly string[];
}

/** Creates a board with a photo, and starts jobs of every kind on it. The last one adds a layer to the photo. */
export async function startAllJobs(
  { program, userId }: { program: Program; userId: string },
  kind: BoardKind,
): Promise<StartedBoard> {
  const { cloud } = program;
  const name = `${kind} board`;
  const boardId = `${kind === 'team' ? 'teamboard' : 'board'}_${randomUUID()}`;
  // The rows of a team board must exist first, because its pictures refer to it and storeNodes
  // only updates its canvas.
  if (kind === 'team') await createTeamBoard(cloud, { userId, boardId, name });
  const teamBoardId = kind === 'team' ? boardId : null;
  const assetId = await savePicture(program, { userId, teamBoardId, shapes: ROOM });
  const maskId = await savePicture(program, { userId, teamBoardId, shapes: MASK });
  const jobs = requestsFor(assetId, maskId).map(([route, body], index, all): StartedJob => {
    const isLayer = index === all.length - 1;
    // The layer job gets an id that starts with "run", the others one that starts with "task".
    return { jobId: randomUUID(), tempTaskId: `${isLayer ? 'run' : 'task'}_${randomUUID()}`, route, body };
  });
  const nodes = nodesFor(jobs, { userId, boardId, assetId });
  // The board is stored with its placeholders before any job is sent, as a program would do it. A
  // result that arrives quickly then finds its place.
  await storeNodes(program, { kind, userId, boardId, name, nodes });
  for (const { route, body, jobId, tempTaskId } of jobs) {
    const scope = kind === 'team' ? { ...TEAM, operationId: jobId } : {};
    // The id of the job is also the idempotency key, so that the same job sent twice can be
    // recognized as one.
    await post(program, `/api/ai/${route}/jobs`, { ...body, ...scope, boardId, jobId, tempTaskId }, jobId);
  }
  return { boardId, jobIds: jobs.map(({ jobId }) => jobId) };
}

/** Describes what is missing or duplicated on the stored board and in the history. Returns nothing if all is well. */
export async function findProblems(cloud: LocalCloud, { boardId, jobIds }: StartedBoard): Promise<string[]> {
  const [canvas] = await cloud.sql<{ nodes: { id: string; data: Record<string, unknown> }[] }>(
    'select nodes_json as nodes from board_canvases where board_id = $1',
    [boardId],
  );
  // A missing canvas counts as an empty board, so each completed job is reported as being there 0
  // times.
  const nodes = canvas?.nodes ?? [];
  const texts = nodes.map((node) => JSON.stringify(node));
  const jobs = await cloud.sql<{
    id: string;
    type: string;
    status: string;
    result_asset_id: string;
    history_id: string;
  }>('select id, type, status, result_asset_id, history_id from jobs where id = any ($1)', [jobIds]);
  // `union all` keeps duplicates, so an entry that is in both histories is counted twice and
  // reported.
  const entries = await cloud.sql<{ id: string }>(
    'select id from history union all select id from organization_history',
  );
  // Goes through the expected ids and not through the rows, so a job that the server lacks is
  // reported too.
  return jobIds.flatMap((id, index) => {
    const job = jobs.find((each) => each.id === id);
    // An unfinished job has no result yet, so its state is reported alone, without the checks that
    // follow.
    if (job?.status !== 'completed') return [`${job?.type ?? id} is ${job?.status ?? 'missing'}`];
    const isLayer = index === jobIds.length - 1;
    // A layer lives inside the data of the photo, so it is found by searching the text of the
    // nodes. This counts nodes, not mentions. Any other result must be a node with an id made from
    // the job, and it must show the asset that the job produced.
    const places = isLayer
      ? texts.filter((text) => text.includes(`"layer_${id}"`)).length
      : nodes.filter(({ id: nodeId, data }) => nodeId === `media_${id}` && data.assetId === job.result_asset_id).length;
    const records = entries.filter((entry) => entry.id === job.history_id).length;
    // The first form is the entry that a running layer leaves on the photo, the second a
    // placeholder node that names this job.
    const isWaiting = texts.some(
      (text) => text.includes(`"aiRun_${id}"`) || (text.includes(id) && text.includes('"isGhost":true')),
    );
    // Only a count of one is right. With 2 places and 1 entry, the result is "upscaler is on the
    // board 2 times" and nothing else.
    return [
      ...(places === 1 ? [] : [`${job.type} is on the board ${places} times`]),
      ...(records === 1 ? [] : [`${job.type} is in the history ${records} times`]),
      ...(isWaiting ? [`${job.type} still has a placeholder`] : []),
    ];
  });
}

/**
 * Returns the path and the content of ten requests. The eraser appears twice on purpose: first as
 * a node of its own, and at the end as the layer. A new kind must therefore be inserted before the
 * last line.
 */
function requestsFor(photo: string, mask: string): [route: string, body: object][] {
  const source = { sourceAssetId: photo, sourceNodeId: PHOTO_NODE, dimensions: SIZE };
  const texture = { ...source, selectedCropAssetId: photo, selectedCropMetadata: { outputSize: SIZE } };
  // The mask has the size of the photo, so it fits without scaling.
  const erase = { ...source, preparedSourceAssetId: photo, maskAssetId: mask };
  const policy = { feature: 'img2style', output: { size: '1K' } };
  const videoOptions = { prompt: 'pan', duration: '4', resolution: '480p' };
  return [
    ['text-to-image', { prompt: 'A lobby with plants', model: 'flux-2-dev' }],
    ['gemini-image', { ...source, feature: 'img2style', prompt: 'wood', requestPolicy: policy }],
    ['bg-remove', source],
    ['magic-erase', erase],
    ['upscaler', { ...source, optionId: '2k' }],
    ['texture', texture],
    ['seamless-texture', texture],
    ['3d', { ...source, options: { texture: true } }],
    ['video', { ...source, modelId: 'seedance-2.0-mini', options: videoOptions }],
    ['magic-erase', erase],
  ];
}

/** The last job belongs to the photo, the others to placeholders. */
function nodesFor(
  jobs: readonly StartedJob[],
  { userId, boardId, assetId }: { userId: string; boardId: string; assetId: string },
): object[] {
  const generation = { tool: 'create', settings: { prompt: 'a test' } };
  // Arranges the placeholders in rows of five below the photo, which is 300 high. Index 7 gets x =
  // 2 * 240 = 480 and y = 400 + 240 = 640. With a size of 200, a gap of 40 remains between them.
  const placeholders = jobs.slice(0, -1).map(({ jobId, tempTaskId }, index) => ({
    id: `waiting_${jobId}`,
    type: 'mediaNode',
    position: { x: (index % 5) * 240, y: 400 + Math.floor(index / 5) * 240 },
    style: { width: 200, height: 200 },
    data: { isGhost: true, taskId: tempTaskId, jobId, ownerUserId: userId, generation, locked: false },
  }));
  // The empty defaults only satisfy the type, as the list of requests is not empty.
  const { jobId = '', tempTaskId = '' } = jobs.at(-1) ?? {};
  // Has the same form as the id that createTeamBoard gives to its canvas.
  const canvasId = `cv1_${boardId}`;
  // Describes the layer while it is still being made. Its base and frame have the size of the
  // photo, so the result covers the whole picture.
  const pendingLayer = {
    schema: PENDING_LAYER_SCHEMA,
    stackId: `stack_${randomUUID()}`,
    parentNodeId: PHOTO_NODE,
    base: { sourceAssetId: assetId, ...SIZE },
    frame: SIZE,
    engine: 'gpt',
    inputAssetId: assetId,
    intent: { maskAssetId: null },
    visibleLayerIds: [],
    promptSummary: 'a test',
  };
  const target = { pendingLayer, boardId, canvasId, turns: 0, earlierLayerIds: [] };
  const destination = { kind: 'feature', name: 'layer', target, boardId, nodeId: PHOTO_NODE };
  // Uses the same ids as the request, which connects the running layer with its job.
  const run = { jobId, tempTaskId, generation: { ...generation, source: null }, destination };
  const photo = {
    id: PHOTO_NODE,
    type: 'referenceNode',
    position: { x: 0, y: 0 },
    style: SIZE,
    data: { assetId, mimeType: 'image/png', ...SIZE, [`aiRun_${jobId}`]: { ...run, ownerUserId: userId, canvasId } },
  };
  // The photo comes first. It carries the entry of the running layer under a key with the job id,
  // which findProblems later looks for.
  return [photo, ...placeholders];
}

/**
 * Draws the shapes as SVG, converts them to PNG and stores them through the program. Returns the
 * id of the new asset.
 */
export async function savePicture(
  program: Program,
  { userId, teamBoardId, shapes }: { userId: string; teamBoardId: string | null; shapes: string },
): Promise<string> {
  const svg = `<svg width="${SIZE.width}" height="${SIZE.height}">${shapes}</svg>`;
  const base64Data = (await sharp(Buffer.from(svg)).png().toBuffer()).toString('base64');
  // Pictures of a team board belong to the team.
  const draftReferenceMarker = teamBoardId
    ? { ownerScope: 'organization', boardId: teamBoardId, draftId: randomUUID(), feature: 'test' }
    : null;
  const request = { expectedUserId: userId, base64Data, mimeType: 'image/png', draftReferenceMarker };
  return (await program.invoke('asset:save', request)).assetId;
}

async function storeNodes(
  program: Program,
  board: { kind: BoardKind; userId: string; boardId: string; name: string; nodes: object[] },
): Promise<void> {
  const { kind, userId: expectedUserId, boardId, name, nodes } = board;
  // The team board was created directly on the server, so its nodes are written there as well and
  // the program is not involved.
  if (kind === 'team') {
    const values = [boardId, JSON.stringify(nodes)];
    await program.cloud.sql('update board_canvases set nodes_json = $2 where board_id = $1', values);
    return;
  }
  const projectId = 'proj_house';
  await program.invoke('project:create-catalog', { expectedUserId, projectId, name: 'House' });
  // The other boards start in the program. A private one is complete here, and a shared one
  // continues below.
  await program.invoke('board:create', { expectedUserId, projectId, board: { id: boardId, name, nodes } as never });
  if (kind === 'private') return;
  // The board was created a moment ago and has not been edited, so its revision is 0.
  const share = { operationId: randomUUID(), boardId, projectId, boardRevision: 0 };
  await post(program, '/api/collaboration/share/prepare', share);
}

/**
 * The rows are inserted from the organization down to the canvas, because later ones refer to
 * earlier ones. Most of them may exist already from another team board and are then left alone.
 * The board itself has no such exception, so its id must be new.
 */
export async function createTeamBoard(
  cloud: LocalCloud,
  { userId, boardId, name }: { userId: string; boardId: string; name: string },
): Promise<void> {
  const rows: [text: string, values: unknown[]][] = [
    ["insert into organizations (id, name) values ('org_1', 'Studio') on conflict do nothing", []],
    [
      "insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'owner') on conflict do nothing",
      [userId],
    ],
    [
      "insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Work') on conflict do nothing",
      [],
    ],
    [
      "insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Main') on conflict do nothing",
      [],
    ],
    [
      `insert into boards (id, project_id, board_folder_id, real_project_id, name)
         values ($1, 'teamfolder_1', 'teamfolder_1', 'teamproj_1', $2)`,
      [boardId, name],
    ],
    [
      "insert into board_canvases (id, board_id, name, position) values ('cv1_' || $1, $1, '보드 1', 0) on conflict do nothing",
      [boardId],
    ],
  ];
  // One after the other, since a parallel insert could arrive before the row that it refers to.
  for (const [text, values] of rows) await cloud.sql(text, values);
}

/** Sends a request as the account, like another computer. */
async function post(program: Program, route: string, body: object, key?: string): Promise<void> {
  // The session is read for every request, so a renewed token is picked up. Without a session the
  // header is invalid, and the server's answer shows up as an error below.
  const { session } = await program.invoke('auth:get-session');
  const { SUPABASE_ANON_KEY: apikey = '', SUPABASE_URL = '' } = program.cloud.environment;
  const headers = {
    apikey,
    authorization: `Bearer ${session?.access_token}`,
    'content-type': 'application/json',
    ...(key && { 'idempotency-key': key }),
  };
  const answer = await fetch(SUPABASE_URL + route, { method: 'POST', headers, body: JSON.stringify(body) });
  // A rejected request stops the setup with its path and the answer, so that findProblems does not
  // later report a job that was not accepted.
  if (!answer.ok) throw new Error(`${route}: ${await answer.text()}`);
}
