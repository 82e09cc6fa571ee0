import { beforeEach, expect, test, vi } from 'vitest';
import type { DownloadAnswer } from '../../../shared/channels/export.ts';
import { setCurrentAccount } from '../../bridge/account.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { addToast } from '../../ui/index.ts';
import { buildDownloadActivity, downloadActivity, readDownloadActivity, saveDownload } from './downloadActivity.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));
const stored = new Map<string, string>();
vi.stubGlobal('localStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
});
beforeEach(() => downloadActivity.setState({ items: [], dismissedSourceKeys: [] }));

const FILE = {
  success: true,
  path: '/tmp/sofa.png',
  filePath: '/tmp/sofa.png',
  fileName: 'sofa.png',
  size: 1,
} as const;
const answering = (answer: Promise<DownloadAnswer>) => ({ invoke: (() => answer) as unknown as InvokeMain });

test.for<[string, Promise<DownloadAnswer>, object[]]>([
  ['a saved file', Promise.resolve(FILE), [{ status: 'success', fileName: 'sofa.png', path: '/tmp/sofa.png' }]],
  ['a failed save', Promise.resolve({ success: false, error: 'ENOSPC' }), [{ status: 'failed' }]],
  ['a closed dialog', Promise.resolve({ success: false, canceled: true }), []],
])('shows the result of %s', async ([, answer, items]) => {
  const saving = saveDownload({ source: { assetId: 'a' }, defaultName: 'sofa.webp' }, answering(answer));
  expect(downloadActivity.getState().items).toMatchObject([{ status: 'running', fileName: 'sofa.webp' }]);
  await saving;
  expect(downloadActivity.getState().items).toMatchObject(items);
});

test('says why a file cannot be saved at the chosen place, so that callers add nothing', async () => {
  vi.mocked(addToast).mockClear();
  const saveWith = (error: string) =>
    saveDownload({ source: { assetId: 'a' } }, answering(Promise.resolve({ success: false, error })));
  expect(await saveWith('EBUSY')).toEqual({ success: false, canceled: true });
  expect(addToast).toHaveBeenCalledOnce();
  expect(await saveWith('download_source_missing')).toMatchObject({ error: 'download_source_missing' });
});

test('keeps the downloads that other windows have stored', async () => {
  const others = [
    { id: '1', status: 'success', fileName: 'kept.pdf', startedAt: 2 },
    { id: '2', status: 'success', fileName: 'dismissed.pdf', startedAt: 1 },
  ];
  stored.set('sorn.downloads.jun', JSON.stringify({ items: others, dismissedSourceKeys: ['download:2'] }));
  setCurrentAccount({ userId: 'jun', sessionIncarnation: 1 });
  await saveDownload({ source: { assetId: 'a' }, defaultName: 'sofa.webp' }, answering(Promise.resolve(FILE)));
  setCurrentAccount({ userId: null, sessionIncarnation: 1 });
  expect(readDownloadActivity('jun').items.map(({ fileName }) => fileName)).toEqual(['sofa.png', 'kept.pdf']);
});

test('classifies a download with both an asset id and a URL as an asset', () => {
  const payload = { source: { assetId: 'a', url: 'https://example.com/a.png' } };
  expect(buildDownloadActivity({ id: '1', payload, status: 'running' }).meta.sourceType).toBe('asset');
});

test.for([
  ['nothing usable', '{broken', []],
  [
    'finished downloads, the newest first',
    JSON.stringify({
      items: [
        { id: '1', status: 'success', fileName: 'a.pdf', startedAt: 1 },
        { id: '2', status: 'failed', fileName: 'b.pdf', startedAt: 2 },
        { id: '3', status: 'running', fileName: 'c.pdf', startedAt: 3 },
      ],
    }),
    ['b.pdf', 'a.pdf'],
  ],
] as const)('reads %s', ([, text, names]) => {
  stored.set('sorn.downloads.mina', text);
  expect(readDownloadActivity('mina').items.map(({ fileName }) => fileName)).toEqual(names);
});
