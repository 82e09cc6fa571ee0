import { expect, onTestFinished, test, vi } from 'vitest';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { invokeMain } from '../../../bridge/index.ts';
import { createNewImageDocument } from '../documentActions.ts';
import type { SurfaceTiles } from './surfaceTiles.ts';
import { createWorkingCopyWriter } from './workingCopy.ts';

vi.mock('../../../bridge/index.ts', () => ({ currentExpectedUserId: () => 'mina', invokeMain: vi.fn() }));
vi.mock('./tilePacks.ts', async (original) => ({ ...(await original<object>()), digestOf: async () => 'digest' }));

const { doc } = createNewImageDocument({ width: 10, height: 10 }, 'transparent');
const tiles = { unsaved: new Map(), unsavedSizes: () => new Map() } as Partial<SurfaceTiles> as SurfaceTiles;
const openDocument = () => createWorkingCopyWriter(doc.docId, tiles, { boardId: null, nodeId: null, fileName: '' });

test('writes newer copies than the discarded ones although the clock was set back', async () => {
  const call = vi.mocked(invokeMain as (channel: string, argument: unknown) => Promise<unknown>);
  call.mockResolvedValue({ ok: true });
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const write = async (copy: ReturnType<typeof openDocument>) => {
    await copy.write(doc, { saveId: null, attempts: [] }, async () => new Blob(['preview']));
    return Number(recordOf(call.mock.lastCall?.[1]).draftSeq);
  };

  const copy = openDocument();
  const discarded = await write(copy);
  await copy.discard();
  vi.advanceTimersByTime(1_000);
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await write(openDocument())).toBeGreaterThan(discarded);
});

test('shows the latest changes in the list of recovered work', async () => {
  const call = vi.mocked(invokeMain as (channel: string, argument: unknown) => Promise<unknown>);
  call.mockResolvedValue({ ok: true });
  const copy = openDocument();
  for (const change of ['first', 'second']) {
    await copy.write(doc, { saveId: null, attempts: [] }, async () => new Blob([change]));
    const { files, preview } = recordOf(call.mock.lastCall?.[1]);
    expect(files).toContainEqual({ name: preview, bytes: new TextEncoder().encode(change) });
  }
});
