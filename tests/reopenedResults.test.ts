/** Results of every AI tool can be reopened with their settings, from the history of the account and of a team. */
import { randomUUID } from 'node:crypto';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { AI_TOOLS } from '../src/renderer/ai/allTools.ts';
import { entryOfTeam } from '../src/renderer/ai/history/teamEntries.ts';
import type { ReadableAssets } from '../src/renderer/board/nodes/picture/readPicture.ts';
import type { InvokeMain } from '../src/renderer/bridge/index.ts';
import { IMAGE_EDITOR_TOOLS } from '../src/renderer/imageEditor/ai/editorTools.ts';
import type { PlainRecord } from '../src/shared/board/model.ts';
import type { AiSubmitRequest } from '../src/shared/channels/ai.ts';
import type { HistoryEntry } from '../src/shared/history/historyEntry.ts';
import type { TeamHistoryDetailItem } from '../src/shared/history/teamHistory.ts';
import { createTeamBoard, savePicture, TEAM } from './support/aiResults.ts';
import type { Program } from './support/program.ts';
import { openCloud, openProgramFor } from './support/screens.ts';

const SIZE = { width: 400, height: 300 };
const PHOTO = await sharp({ create: { ...SIZE, channels: 3, background: '#b0a090' } })
  .jpeg()
  .toBuffer();
const ADDRESS = `data:image/jpeg;base64,${PHOTO.toString('base64')}`;

// The tools prepare their pictures in a window. Here, every picture is the same photo.
Object.assign(Uint8Array.prototype, {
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
      queueMicrotask(() => this.onload());
    }
  },
);
vi.stubGlobal('document', {
  createElement: () => ({ getContext: () => ({ fillRect() {}, drawImage() {} }), toDataURL: () => ADDRESS }),
});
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
  userId = String((await program.invoke('auth:get-session')).user?.id);
  await createTeamBoard(cloud, { userId, boardId: teamBoardId, name: 'Team' });
});

const GPT = { tier: 'gpt-image-2.5-sunburst', size: '2K' };
const area = (maskAssetId: string) => ({ id: 'a', prompt: 'red', maskAssetId });
const motion = { domain: 'architecture', buttons: { cameraId: 'a-orbit', sceneIds: ['a-trees'] }, wishes: 'calm' };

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
  ['focusExtend', () => ({ ...GPT, mode: 'extend', prompt: 'more floor', dimensions: SIZE })],
])('reopens the settings of %s', async (id, settingsOf) => {
  const tool = [...AI_TOOLS, ...IMAGE_EDITOR_TOOLS].find((each) => each.id === id);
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
    const entry = await vi.waitFor(() => readEntry(jobId, isTeam), { timeout: 240_000 });
    expect(tool?.restore?.(entry)).toMatchObject(settings);
  }
});

async function readEntry(jobId: string, isTeam: boolean): Promise<HistoryEntry> {
  const [job] = await program.cloud.sql<{ historyId: string }>(
    `select history_id as "historyId" from jobs where id = $1 and status = 'completed'`,
    [jobId],
  );
  if (!job) throw new Error('The job is not completed.');
  if (!isTeam) return (await program.invoke('history:get-by-id', job)) as HistoryEntry;
  const query = { organizationId: TEAM.organizationId, ...job };
  return entryOfTeam((await program.invoke('history:get-display-by-id', query)) as TeamHistoryDetailItem);
}
