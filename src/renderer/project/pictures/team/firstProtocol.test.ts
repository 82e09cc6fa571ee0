import { expect, it } from 'vitest';
import type { TeamUploadReplay } from '../../../../shared/channels/teamAssets.ts';
import type { InvokeMain } from '../../../bridge/index.ts';
import { createFirstProtocol } from './firstProtocol.ts';

const PLACE = { expectedUserId: 'user', boardId: 'board', authorityKind: 'team_member' } as const;

/** Node.js doesn't have this method yet. */
function toHex(this: Uint8Array): string {
  return Buffer.from(this).toString('hex');
}
Object.assign(Uint8Array.prototype, { toHex });

/** A main process with one image in its journal, whose upload has expired on the server. */
function createMain(uploadId: string | null) {
  const first = { operationId: 'first', finalizeRequestId: 'request', uploadId, assetId: 'asset' };
  const journal = new Map<string, TeamUploadReplay>([['first', first]]);
  const invoke = (async (channel: string, request: TeamUploadReplay) => {
    const { operationId, finalizeRequestId, uploadId, assetId } = request;
    if (channel === 'asset:team-pending-list') {
      const card = { nodeId: 'node', mimeType: 'image/png', geometry: {}, bytes: new Uint8Array(1) };
      return { records: [...journal.values()].map((replay) => ({ ...card, replay })) };
    }
    if (channel === 'asset:team-pending-remove') return journal.delete(operationId);
    if (channel === 'asset:team-pending-checkpoint') {
      journal.set(operationId, { operationId, finalizeRequestId, uploadId, assetId });
      return { sourceAssetId: 'asset' };
    }
    if (operationId === 'first') throw new Error('team_asset_upload_expired');
    if (channel === 'asset:team-upload-start') return { uploadId: 'second upload', assetId: 'asset' };
    return { state: 'verified_pending_snapshot' };
  }) as unknown as InvokeMain;
  return { invoke, journal };
}

it.each([
  ['was uploaded', 'upload'],
  ['was started without a response', null],
])('sends an image again that %s before it expired on the server', async (_, uploadId) => {
  const { invoke, journal } = createMain(uploadId);
  const protocol = createFirstProtocol(invoke, PLACE);
  await protocol.list();
  expect(await protocol.advance('first')).toBe('uploaded');
  expect([...journal.values()]).toEqual([expect.objectContaining({ uploadId: 'second upload' })]);
  expect(journal.has('first')).toBe(false);
});

it('ends the upload of a deleted image without the server, and sends it again if the deletion is undone', async () => {
  const { invoke, journal } = createMain('upload');
  const protocol = createFirstProtocol(invoke, PLACE);
  await protocol.list();
  await protocol.cancel('first');
  expect(journal.size).toBe(0);
  expect(await protocol.advance('first')).toBe('uploaded');
  expect([...journal.values()]).toEqual([expect.objectContaining({ uploadId: 'second upload' })]);
});

it('sends the image of a cancelled upload again after the board was closed', async () => {
  const { invoke, journal } = createMain('upload');
  const protocol = createFirstProtocol(invoke, PLACE);
  await protocol.list();
  await protocol.cancel('first');
  const next = createFirstProtocol(invoke, PLACE);
  const [upload] = await next.list();
  expect(upload).toMatchObject({ nodeId: 'node', isAbandoned: true });
  expect(await next.advance(upload?.operationId ?? '')).toBe('uploaded');
  expect([...journal.values()]).toEqual([expect.objectContaining({ uploadId: 'second upload' })]);
  expect(await next.list()).toMatchObject([{ isAbandoned: false }]);
});
