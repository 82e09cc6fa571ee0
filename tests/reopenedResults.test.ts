/** Results of every AI tool can be reopened with their settings, from the history of the account and of a team. */
import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { localHistoryIdOf } from '../src/main/services/ai/jobs/localHistoryId.ts';
import { AI_TOOLS } from '../src/renderer/ai/allTools.ts';
import { entryOfTeam } from '../src/renderer/ai/history/teamEntries.ts';
import { storeResult } from '../src/renderer/ai/kit/page/saveResult.ts';
import { registerAiTools, toolOfEntry } from '../src/renderer/ai/tools/registry.ts';
import {
  buildClientRoi,
  buildMaskRegionPlan,
  buildOutputSizeRequest,
} from '../src/renderer/ai/visualizer/request/maskRegion.ts';
import { REGION_IMAGES } from '../src/renderer/ai/visualizer/submitVisualizer.ts';
import type { ReadableAssets } from '../src/renderer/board/nodes/picture/readPicture.ts';
import type { InvokeMain } from '../src/renderer/bridge/index.ts';
import { IMAGE_EDITOR_TOOLS } from '../src/renderer/imageEditor/ai/editorTools.ts';
import type { PlainRecord } from '../src/shared/board/model.ts';
import type { AiSubmitRequest } from '../src/shared/channels/ai.ts';
import type { HistoryEntry } from '../src/shared/history/historyEntry.ts';
import type { TeamHistoryDetailItem } from '../src/shared/history/teamHistory.ts';
import { teamTileHistoryId } from '../src/shared/tiles/teamTileRecipe.ts';
import { normalizeTilePatternSettings } from '../src/shared/tiles/tileManagerSettings.ts';
import { createTeamBoard, savePicture, TEAM } from './support/aiResults.ts';
import type { Program } from './support/program.ts';
import { openCloud, openProgramFor } from './support/screens.ts';

/** The size of a 1K result, so that the material visualizer accepts the same photo for all its images. */
const SIZE = { width: 1024, height: 768 };
/**
 * Created while the module loads, since the replacements and the mocks below all answer with this
 * one photo.
 */
const PHOTO = await sharp({ create: { ...SIZE, channels: 3, background: '#b0a090' } })
  .jpeg()
  .toBuffer();
const ADDRESS = `data:image/jpeg;base64,${PHOTO.toString('base64')}`;

// The tools prepare their pictures in a window. Here, every picture is the same photo.
Object.assign(Uint8Array.prototype, {
  // A method and not an arrow function, because `this` has to be the array it is called on.
  toBase64(this: Uint8Array) {
    return Buffer.from(this).toString('base64');
  },
});
vi.stubGlobal(
  'Image',
  class {
    naturalWidth = SIZE.width;
    naturalHeight = SIZE.height;
    onload = () => {};
    decode = async () => {};
    set src(_: string) {
      // Calls the handler only after the current code has finished, so it also works if `onload`
      // is set after `src`.
      queueMicrotask(() => this.onload());
    }
  },
);
vi.stubGlobal('document', {
  // Drawing does nothing, and whatever was drawn, the canvas returns the photo.
  createElement: () => ({ getContext: () => ({ fillRect() {}, drawImage() {} }), toDataURL: () => ADDRESS }),
});
// Vitest moves this call above the imports. That is fine because PHOTO is read only when tiles are
// encoded, long after it was created.
vi.mock('../src/renderer/ai/tiles/tilePreview.ts', () => ({
  async encodeTiles({ settings: { outputSize } }: { settings: { outputSize: number } }) {
    const tiles = await sharp(PHOTO).resize(outputSize, outputSize).png().toBuffer();
    return `data:image/png;base64,${tiles.toString('base64')}`;
  },
}));
// Keeps the rest of the bridge and sends its calls to the real program. Both functions read
// `userId` and `program` when they are called, as these are set only in `beforeAll`.
vi.mock('../src/renderer/bridge/index.ts', async (original) => ({
  ...(await original<object>()),
  currentExpectedUserId: () => userId,
  invokeMain: (...call: Parameters<InvokeMain>) => program.invoke(...call),
}));
/**
 * Only the two functions that the tools need here, hence the cast. Every asset id leads to the
 * same photo.
 */
const assets = {
  loadAsset: async () => ADDRESS,
  readFile: async () => new Blob([PHOTO], { type: 'image/jpeg' }),
} as unknown as ReadableAssets;

let program: Program;
let userId: string;
const teamBoardId = `teamboard_${randomUUID()}`;

beforeAll(async () => {
  const cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0' });
  [program] = await openProgramFor(cloud, { account: 'mina', displayName: '김미나' });
  // The id comes from the session, so the program has to be signed in first. The team's board
  // needs it next.
  userId = String((await program.invoke('auth:get-session')).user?.id);
  await createTeamBoard(cloud, { userId, boardId: teamBoardId, name: 'Team' });
});

/**
 * Has the proportions of the photo, 4 to 3, and one byte for each of its 4 * 3 = 12 pixels. With
 * all of them at 255, the whole photo is selected.
 */
const MASK = { width: 4, height: 3, alpha: new Uint8Array(12).fill(255) };
const REGION = buildMaskRegionPlan(MASK, SIZE);
// The plan can be null. Stopping here also tells TypeScript that the table of tools below may use
// it.
if (!REGION) throw new Error('Nothing is selected.');
const FLOOR = { id: '1', type: 'floor', laying: { scale: 0.5, rotation: 90, offsetX: 0.25, offsetY: 0 } };

const GPT = { tier: 'gpt-image-2.5-sunburst', size: '2K' };
const area = (maskAssetId: string) => ({ id: 'a', prompt: 'red', maskAssetId });
const motion = { domain: 'architecture', buttons: { cameraId: 'a-orbit', sceneIds: ['a-trees'] }, wishes: 'calm' };

// The settings are functions because some of them refer to an asset, which is saved only when the
// test runs.
test.each<[tool: string, settings: (assetId: string) => object]>([
  [
    'create',
    () => ({ prompt: 'a chair', model: 'gpt-image-2.5-flare', aspectRatio: '9:16', size: '2K', isTransparent: true }),
  ],
  ['concept', () => ({ notes: 'warm', domain: 'architecture', aspectPresetId: '1:1' })],
  ['stylise', () => ({ ...GPT, style: { id: 'pencil-sketch' }, domain: 'architecture', wishes: 'softer' })],
  ['upscale', () => ({ optionId: '4k' })],
  ['erase', (assetId) => ({ sourceAssetId: assetId, maskAssetId: assetId })],
  ['texture', () => ({ region: { x: 0, y: 0, width: 1, height: 1 } })],
  ['model', () => ({ quadMesh: true, autoScale: true, hasTexture: false, faceLimit: 30_000 })],
  ['video', (endAssetId) => ({ tier: 'seedance-standard', duration: '8', resolution: '480p', endAssetId, ...motion })],
  ['detailEdit', (assetId) => ({ ...GPT, ...SIZE, areas: [area(assetId)], wishes: 'brighter' })],
  ['imgEdit', (assetId) => ({ ...GPT, ...SIZE, requests: [area(assetId)] })],
  [
    'materialVisualizer',
    (assetId) => ({
      tier: 'balanced',
      size: '1K',
      mode: 'rendered',
      isLayer: false,
      cageOrigin: 'user',
      surfaces: [{ ...FLOOR, maskAssetId: assetId, material: { assetId, name: 'Oak', widthM: 1.2, heightM: 0.4 } }],
      region: {
        images: REGION_IMAGES.map(({ key }) => ({ key, assetId })),
        clientRoi: buildClientRoi(REGION),
        outputSize: buildOutputSizeRequest(REGION),
      },
    }),
  ],
  ['tiles', () => normalizeTilePatternSettings({ groutPattern: 'herringbone', groutSize: 7, groutColor: '#334455' })],
  ['focusExtend', () => ({ ...GPT, mode: 'extend', prompt: 'more floor', dimensions: SIZE })],
])('reopens the settings of %s', async (id, settingsOf) => {
  // With an unknown id there is no tool and no answer, so the check for success fails instead of
  // the test passing without a run.
  const tool = [...AI_TOOLS, ...IMAGE_EDITOR_TOOLS].find((each) => each.id === id);
  // Each tool runs twice, on a personal board and on the team's board, since the two histories are
  // read in different ways.
  for (const isTeam of [false, true]) {
    const jobId = randomUUID();
    const boardId = isTeam ? teamBoardId : `board_${randomUUID()}`;
    const request: AiSubmitRequest = { jobId, tempTaskId: `run_${jobId}`, boardId, expectedUserId: userId };
    const teamScope = { ...TEAM, boardId, accountUserId: userId };
    const assetId = await savePicture(program, { userId, teamBoardId: isTeam ? boardId : null, shapes: '' });
    const settings = settingsOf(assetId) as PlainRecord;
    const answer = await tool?.submit?.({
      request: isTeam ? { ...request, teamScope } : request,
      settings: { ...SIZE, originalWidth: SIZE.width, originalHeight: SIZE.height, ...settings },
      source: { nodeId: 'photo', assetId },
      assets,
      invoke: program.invoke as InvokeMain,
    });
    expect(answer).toMatchObject({ success: true });
    // The window makes tiles itself, so the server has no job.
    const tilesId = isTeam ? teamTileHistoryId(jobId) : localHistoryIdOf(jobId);
    // `finishedJob` throws until the job is completed, and `waitFor` tries again after each error,
    // for up to four minutes.
    const historyId = id === 'tiles' ? tilesId : await vi.waitFor(() => finishedJob(jobId), { timeout: 240_000 });
    const entry = await readEntry(historyId, isTeam);
    // The tool may restore more than it was given, but each setting from the table has to come
    // back with its value.
    expect(tool?.restore?.(entry)).toMatchObject(settings);
  }
});

test.each([
  ['retouch', { exposure: 12, curves: { rgb: [{ x: 0, y: 0.1 }] }, presetId: 'warm' }],
  ['perspective', { horizontal: 0.2, vertical: -0.3, corners: null }],
])('reopens the settings of %s, which the window calculates', async (id, settings) => {
  // `toolOfEntry` finds the tool of an entry among the registered ones.
  registerAiTools(AI_TOOLS);
  const source = { assetId: await savePicture(program, { userId, teamBoardId: null, shapes: '' }), name: 'Room' };
  // Stands in for the calculation in the window. The test is about the stored settings, so the
  // plain photo is enough as a result.
  const make = async () => ({ file: new Blob([PHOTO], { type: 'image/jpeg' }), ...SIZE });
  const stored = { tool: id, source: { ...source, boardId: null, nodeId: null }, settings, make, board: null };
  const resultAssetId = await storeResult(stored);
  const entries = (await program.invoke('history:query', {})) as HistoryEntry[];
  // Storing returns the id of the resulting asset and not that of the entry, so the entry is
  // looked up by its result.
  const listed = entries.find((entry) => entry.resultAssetId === resultAssetId);
  const entry = (await program.invoke('history:get-by-id', { id: listed?.id ?? '' })) as HistoryEntry;
  // Stricter than the test above: nothing may be added to the settings either.
  expect(toolOfEntry(entry)?.restore?.(entry)).toEqual(settings);
  expect(entry.sourceAssetId).toBe(source.assetId);
});

/**
 * Returns the id under which the history lists the result. An error means "not yet" to the caller,
 * so a job that fails is reported only when the time is up.
 */
async function finishedJob(jobId: string): Promise<string> {
  const [job] = await program.cloud.sql<{ historyId: string }>(
    `select history_id as "historyId" from jobs where id = $1 and status = 'completed'`,
    [jobId],
  );
  if (!job) throw new Error('The job is not completed.');
  return job.historyId;
}

/**
 * Entries of a team come in another form. They are converted to that of personal entries, so that
 * `restore` can read both.
 */
async function readEntry(id: string, isTeam: boolean): Promise<HistoryEntry> {
  if (!isTeam) return (await program.invoke('history:get-by-id', { id })) as HistoryEntry;
  const query = { organizationId: TEAM.organizationId, historyId: id };
  return entryOfTeam((await program.invoke('history:get-display-by-id', query)) as TeamHistoryDetailItem);
}
