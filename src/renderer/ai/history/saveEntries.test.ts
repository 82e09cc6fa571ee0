/*
 * Checks how a 3D model is downloaded and how entries are sorted into videos, models and pictures.
 * The download tests replace both the lookup of a converted copy and the saving, then compare
 * which places were tried, in which order and under which file names. The last test needs no
 * replacements, because the kind follows from the fields of the entry alone.
 */
import { expect, test, vi } from 'vitest';
import type { DownloadAnswer, DownloadRequest } from '../../../shared/channels/export.ts';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { downloadThreeDHistoryModel, isModelEntry, isVideoEntry } from './saveEntries.ts';

const saved = { success: true, path: '', filePath: '', fileName: '', size: 1 } as const;
/**
 * The extension of `path` and `modelFormat` differ on purpose, so the file names show which of the
 * two was used.
 */
const model = {
  taskId: 'task',
  path: '/old.glb',
  resultAssetId: 'asset',
  modelUrl: 'https://a/m.glb',
  modelFormat: 'FBX',
};

/**
 * `answers` is keyed by the kind of source: `localPath`, `assetId` or `url`. A kind without an
 * answer is saved successfully, which ends the download there.
 */
async function download(fields: Partial<typeof model>, answers: Record<string, DownloadAnswer>, local: string | null) {
  const save = vi.fn(async ({ source }: DownloadRequest) => answers[Object.keys(source)[0] ?? ''] ?? saved);
  const answer = await downloadThreeDHistoryModel(fields, 'Chair', {
    findLocalConvertedModelFn: async () => local,
    save,
  });
  return { answer, tried: save.mock.calls.map(([{ source, defaultName }]) => [Object.values(source)[0], defaultName]) };
}

test('downloads a model from the nearest place that has it', async () => {
  expect((await download(model, {}, '/converted.fbx')).tried).toEqual([['/converted.fbx', 'Chair.fbx']]);
  expect((await download(model, {}, '/converted.glb')).tried).toEqual([['/converted.glb', 'Chair.glb']]);
  const failed = { success: false, error: 'gone' } as const;
  // The answer for `localPath` applies to `/old.glb`, because without a converted copy the first
  // place is skipped. The asset fails as well, so the address is the third and last attempt.
  const further = await download(model, { localPath: failed, assetId: failed }, null);
  expect(further.tried.map(([place]) => place)).toEqual(['/old.glb', 'asset', 'https://a/m.glb']);
  expect((await download({ resultAssetId: 'asset' }, { assetId: failed }, null)).answer).toBe(failed);
  expect((await download({}, {}, null)).answer).toMatchObject({ error: 'three_d_history_download_unavailable' });
});

test('stops trying other places once the user has cancelled', async () => {
  const cancelled = { success: false, canceled: true } as const;
  expect((await download(model, { localPath: cancelled }, null)).tried).toHaveLength(1);
});

// A picture is neither a video nor a model, so both functions must return false for it.
test.each([
  [{ type: 'VIDEO', resultKind: null, resultMime: null }, 'video'],
  [{ type: 'THREED', resultKind: null, resultMime: null }, 'model'],
  [{ type: 'THREED', resultMime: 'image/png' }, 'picture'],
  [{ type: 'TEXT_TO_IMAGE', resultKind: 'image', resultMime: 'video/mp4' }, 'video'],
  [{ type: 'IMG2IMG', resultKind: 'image' }, 'picture'],
])('recognizes what %j shows', (fields, kind) => {
  const entry = fields as HistoryEntry;
  expect([isVideoEntry(entry), isModelEntry(entry)]).toEqual([kind === 'video', kind === 'model']);
});
