/*
 * Runs the upload operation store against real files in a temporary folder, with a clock that
 * moves only when a case moves it. Cases drive an upload through start, transition, acknowledge,
 * cancel and retry, then check the returned records and often the folder on disk. Every record
 * comes from an earlier call and is passed to the next one, because the store refuses a record
 * that has changed since. Calling the helper that opens a store again in the same case stands for
 * a restart: only the files carry over. The later cases damage files or stop the disk midway and
 * expect the next call to put things right.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { TeamAssetRendererResult } from '../../../../shared/teamAssets/uploadV2ChannelMessages.ts';
import type {
  TeamAssetAbandonReason,
  TeamAssetUploadV2Terminal,
} from '../../../../shared/teamAssets/uploadV2Messages.ts';
import { crashAtStep } from '../../../utils/testDisk.ts';
import type { RecordChanges } from './operationRecord.ts';
import {
  createTeamAssetUploadV2OperationStore as createStore,
  type TeamAssetUploadV2OperationRecord as OperationRecord,
  type OperationStoreOptions,
} from './teamAssetUploadV2OperationStore.ts';

/**
 * The number is padded to twelve digits, so uuid(11) ends in 000000000011 and ids sort in the
 * order of their numbers. The expected order of listed uploads relies on this.
 */
const uuid = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const [USER, FIRST, SECOND] = [uuid(1), uuid(11), uuid(12)];
/**
 * Only the eight signature bytes make this a PNG; the rest is plain text. That is enough here,
 * because the store looks at the signature and never decodes the picture.
 */
const PNG = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.from('a picture')]);
const ASSET = createHash('sha256').update(PNG).digest('hex');
const DAY = 24 * 60 * 60 * 1000;

/**
 * The first answer of the server: it moves a prepared upload on and gives it the upload id that an
 * acknowledgement needs later.
 */
const granted: RecordChanges = {
  state: 'remote_prepared',
  uploadId: uuid(50),
  organizationId: 'org_a',
  actualAuthorityKind: 'team_member',
  actionKind: 'put_canonical',
};
/**
 * Names the same board, node and image as the upload made by `image`. A finalized outcome for
 * another node is refused with terminal_invalid, as a case below shows.
 */
const reference = { assetId: ASSET, refType: 'board_node', refId: 'board:board:node:node', nodeId: 'node' } as const;
const finalized: TeamAssetUploadV2Terminal = {
  outcome: 'finalized',
  reasonCode: null,
  storeId: uuid(51),
  stateRevision: 3,
  reference,
};
const abandoned = (reasonCode: TeamAssetAbandonReason): TeamAssetUploadV2Terminal => ({
  outcome: 'abandoned',
  reasonCode,
  storeId: null,
  stateRevision: null,
  reference: null,
});

let userDataDir: string;
let time: number;
// Each case gets a folder of its own and the same start time, so no case depends on what another
// left behind.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  userDataDir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-uploads-')));
  time = Date.UTC(2030, 0, 1);
});
afterEach(() => fs.rmSync(userDataDir, { recursive: true, force: true }));

/**
 * The clock reads `time` at each call, so a case can move a store that is already open into the
 * future.
 */
const open = (options: Partial<OperationStoreOptions> = {}) =>
  createStore({ userDataDir, now: () => new Date(time), ...options });
/**
 * The folder name is written out here and must match the one in the store, or the cases would look
 * in the wrong place.
 */
const account = (...names: string[]) => path.join(userDataDir, 'team-pending-image-replay-v3', USER, ...names);

/**
 * The members of `change` come last and win, so a case names only what differs. Two calls without
 * changes describe the same upload, which makes the second start a replay.
 */
const image = (operationId = FIRST, change = {}) => ({
  accountId: USER,
  boardId: 'board',
  nodeId: 'node',
  operationId,
  expectedAuthorityKind: 'team_member' as const,
  bytes: PNG,
  mimeType: 'image/png' as const,
  fileExt: 'png' as const,
  geometry: { x: 0, y: 0, width: 100, height: 100 },
  ...change,
});
const retryAs = (operationId: string, priorOperationId = FIRST) => ({
  accountId: USER,
  boardId: 'board',
  nodeId: 'node',
  priorOperationId,
  operationId,
  expectedAuthorityKind: 'team_member' as const,
});
const listing = { accountId: USER, boardId: 'board' };

type Store = ReturnType<typeof createStore>;

/**
 * The ids are taken from the record because the store compares them with what it has stored. The
 * result of the page is the only part that a case chooses.
 */
function acknowledge(store: Store, record: OperationRecord, rendererResult: TeamAssetRendererResult) {
  const { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId, terminal } = record;
  if (!uploadId || !terminal) throw new Error('The upload has not ended.');
  const ids = { accountId, boardId, nodeId, operationId, finalizeRequestId, assetId, uploadId };
  return store.acknowledge({ ...ids, terminal, rendererResult, wireProtocolVersion: 2 });
}

/** Creates an upload that the server has abandoned and the page has acknowledged. */
async function abandon(store: Store, reason: TeamAssetAbandonReason = 'expired') {
  const { record } = await store.start(image());
  // Two steps are needed: the inner one brings the upload id, the outer one the outcome. Each
  // takes the record returned before it, as an older one would be refused as a conflict.
  const ended = await store.transition(await store.transition(record, granted), {
    state: 'terminal_pending_renderer_ack',
    terminal: abandoned(reason),
    retryableAsNewOperation: reason !== 'account_deletion',
  });
  await acknowledge(store, ended, 'abandoned_pending_removed');
  return ended;
}

describe('an upload', () => {
  it('passes through its states, and is listed until its result is acknowledged', async () => {
    const store = open();
    const { record, replayed } = await store.start(image());
    expect([record.state, replayed]).toEqual(['prepared', false]);
    // The same input again finds the stored operation, so the record is equal down to its digest
    // and nothing is created.
    expect(await store.start(image())).toEqual({ record, replayed: true });
    const remote = await store.transition(record, granted);
    const verified = await store.transition(remote, { state: 'verified_pending_snapshot' });
    // `remote` was read before the last transition. Its digest no longer matches the stored one,
    // so a second writer can't repeat the step.
    await expect(store.transition(remote, { state: 'verified_pending_snapshot' })).rejects.toThrow('store_conflict');
    expect(Buffer.from(await store.readSource(verified))).toEqual(PNG);
    const ended = await store.transition(verified, {
      state: 'terminal_pending_renderer_ack',
      terminal: finalized,
      retryableAsNewOperation: false,
    });
    expect(await store.list(listing)).toMatchObject([{ operationId: FIRST, state: ended.state, terminal: finalized }]);
    // The first acknowledgement changes the record. The second finds it already acknowledged with
    // the same digest and result, and only reports a replay.
    const acks = [];
    for (const _time of [1, 2]) acks.push(await acknowledge(store, ended, 'finalized_node_committed'));
    expect(acks.map((ack) => ack.replayed)).toEqual([false, true]);
    expect(await store.list(listing)).toEqual([]);
    // A finalized upload can't be retried, so its image is deleted with the acknowledgement while
    // the record stays. Starting it again finds the record but no image, and fails.
    expect(fs.readdirSync(account(FIRST)).some((name) => name.startsWith('source'))).toBe(false);
    await expect(store.start(image())).rejects.toThrow('store_source_invalid');

    // The clock now stands exactly at the expiry time, seven days after the acknowledgement. That
    // moment already counts as expired, so the same id starts a new upload.
    time += 7 * DAY;
    expect((await store.start(image())).replayed, 'forgotten after seven days').toBe(false);
  });

  // The first two cases are valid input that differs from the stored upload, which gives lineage
  // drift. The others are refused for the input itself, before the stored record is read.
  it.each([
    ['other bytes', { bytes: Buffer.concat([PNG, PNG]) }, 'store_lineage_drift'],
    ['another place', { geometry: { x: 1, y: 0, width: 100, height: 100 } }, 'store_lineage_drift'],
    ['ids that are too long together', { boardId: 'b'.repeat(150), nodeId: 'n'.repeat(50) }, 'store_input_invalid'],
    ['a board id that could be a path', { boardId: 'a..b' }, 'store_input_invalid'],
    ['bytes of another type', { mimeType: 'image/jpeg', fileExt: 'jpg' }, 'store_source_invalid'],
  ])('is not started again with %s', async (_case, change, code) => {
    const store = open();
    await store.start(image());
    await expect(store.start(image(FIRST, change))).rejects.toThrow(`team_asset_upload_v2_${code}`);
  });

  it.each([
    ['a state is skipped', { state: 'renderer_acked' }, 'store_transition_invalid'],
    ['another member changes', { ...granted, boardId: 'other' }, 'store_identity_drift'],
    [
      'the outcome is that of another node',
      {
        state: 'terminal_pending_renderer_ack',
        uploadId: uuid(50),
        terminal: { ...finalized, reference: { ...reference, nodeId: 'b', refId: 'board:board:node:b' } },
        retryableAsNewOperation: false,
      },
      'terminal_invalid',
    ],
  ])('keeps its record if %s', async (_case, changes, code) => {
    // The changes are cast to `never` because the types would not allow them; the checks at run
    // time are what is tested. Loading afterwards shows that a refused change wrote nothing.
    const store = open();
    const { record } = await store.start(image());
    await expect(store.transition(record, changes as never)).rejects.toThrow(`team_asset_upload_v2_${code}`);
    expect(await store.load(USER, FIRST)).toEqual(record);
  });

  it('is refused when the store is full, unless it already exists', async () => {
    // Two images fill the store, so a third id is refused. Starting the second again adds no
    // record, image or bytes and therefore passes.
    const store = open({ maxSources: 2 });
    for (const id of [FIRST, SECOND]) await store.start(image(id));
    await expect(store.start(image(uuid(13)))).rejects.toThrow('team_asset_upload_v2_store_backpressure');
    expect((await store.start(image(SECOND))).replayed).toBe(true);
  });

  it('no longer counts after it was finalized and acknowledged', async () => {
    const store = open({ maxRecords: 1 });
    const { record } = await store.start(image());
    const ended = await store.transition(await store.transition(record, granted), {
      state: 'terminal_pending_renderer_ack',
      terminal: finalized,
      retryableAsNewOperation: false,
    });
    await acknowledge(store, ended, 'finalized_node_committed');
    await expect(store.start(image(SECOND))).rejects.toThrow('team_asset_upload_v2_store_backpressure');
    // Right after the acknowledgement the record still takes the only place. A minute later it no
    // longer does, long before its seven days are over.
    time += 60_000;
    expect((await store.start(image(SECOND))).replayed).toBe(false);
  });
});

// With 0 answers the upload is still prepared and has no upload id, with 1 it is remote_prepared,
// with 2 it waits for the snapshot. Cancelling has to work from each of them.
it.each([0, 1, 2])(
  'a cancelled upload makes room after %i answers of the server, and can be retried',
  async (answers) => {
    const store = open({ maxSources: 1 });
    let { record } = await store.start(image());
    const steps: RecordChanges[] = [granted, { state: 'verified_pending_snapshot' }];
    for (const changes of steps.slice(0, answers)) record = await store.transition(record, changes);
    // The second cancel finds the upload acknowledged and changes nothing. The server's late
    // answer then fails, because `record` is older than the cancellation.
    for (const _again of [1, 2]) await store.cancel(image());
    await expect(store.transition(record, granted)).rejects.toThrow('store_conflict');
    // The cancelled image does not count, so the second upload fits into the single place. A retry
    // needs a place of its own and has to wait until that upload is cancelled too.
    await store.start(image(SECOND));
    await expect(store.retry(retryAs(uuid(13)))).rejects.toThrow('team_asset_upload_v2_store_backpressure');
    await store.cancel(image(SECOND));
    expect((await store.retry(retryAs(uuid(13)))).record.sourceAssetId).toBe(ASSET);
  },
);

it('keeps only the latest images of cancelled uploads', async () => {
  const store = open();
  // Seventy uploads, 100 to 169, are cancelled one millisecond apart, so their age is clear. With
  // 64 kept, the six oldest go and the first one left is 170 - 64 = 106.
  for (let number = 100; number < 170; number += 1) {
    time += 1;
    await store.start(image(uuid(number)));
    await store.cancel(image(uuid(number)));
  }
  const kept = (await store.list(listing)).map(({ operationId }) => operationId);
  expect([kept.length, kept.at(0)]).toEqual([64, uuid(106)]);
});

describe('a retry', () => {
  it('takes over the image, once', async () => {
    const store = open();
    await abandon(store);
    // An acknowledged upload is still listed while its image can be retried. After the retry
    // below, only the new upload is listed.
    expect(await store.list(listing)).toMatchObject([{ state: 'renderer_acked', retryableAsNewOperation: true }]);
    const { record, replayed } = await store.retry(retryAs(SECOND));
    expect([replayed, record.state, record.admissionKind]).toEqual([false, 'prepared', 'retry']);
    expect(await store.retry(retryAs(SECOND))).toEqual({ record, replayed: true });
    // The abandoned upload is now tied to the second id, so another id can't take its image. The
    // second id in turn belongs to a retry and can't be used for a fresh start.
    await expect(store.retry(retryAs(uuid(13)))).rejects.toThrow('store_retry_collision');
    await expect(store.start(image(SECOND))).rejects.toThrow('store_retry_collision');
    expect((await store.list(listing)).map(({ operationId }) => operationId)).toEqual([SECOND]);
  });

  it('uploads the image of an outside editor who has joined the team', async () => {
    const store = open();
    await store.start(image(FIRST, { expectedAuthorityKind: 'external_editor' }));
    // The cancellation carries no authority kind. The retry then sets its own, so the new record
    // says team_member although the first said external_editor.
    await store.cancel({ accountId: USER, boardId: 'board', nodeId: 'node', operationId: FIRST });
    expect(await store.list(listing)).toMatchObject([{ operationId: FIRST }]);
    const { record } = await store.retry(retryAs(SECOND));
    expect([record.expectedAuthorityKind, Buffer.from(await store.readSource(record))]).toEqual(['team_member', PNG]);
  });

  it('is possible while the store is full', async () => {
    const store = open({ maxSources: 2 });
    // The abandoned image takes no place: the second upload is the first of two, and the retry the
    // other. Only then is a further start refused.
    await abandon(store);
    await store.start(image(SECOND));
    expect((await store.retry(retryAs(uuid(13)))).replayed).toBe(false);
    await expect(store.start(image(uuid(14)))).rejects.toThrow('team_asset_upload_v2_store_backpressure');
  });

  it('is refused for a deleted account and after seven days', async () => {
    await abandon(open(), 'account_deletion');
    await expect(open().retry(retryAs(SECOND))).rejects.toThrow('store_retry_invalid');
    // Clearing the account lets the first id be used again. The second half then checks expiry
    // alone, with a reason that does permit a retry.
    fs.rmSync(account(), { recursive: true });
    await abandon(open());
    time += 7 * DAY;
    await expect(open().retry(retryAs(SECOND))).rejects.toThrow('store_retry_invalid');
  });
});

it('completes a retry once after a crash at any step', async () => {
  await abandon(open());
  const start = path.join(userDataDir, 'start');
  fs.cpSync(account(), start, { recursive: true });
  let steps = 0;
  // Each round restores the same starting files and lets the disk fail one step later than before.
  // The loop ends with the first retry that finishes without a failure.
  for (let hasDied = true; hasDied; steps += 1) {
    fs.rmSync(account(), { recursive: true });
    fs.cpSync(start, account(), { recursive: true });
    const disk = crashAtStep(steps + 1);
    // The error of the interrupted call is ignored, as a crash would leave nobody to receive it. A
    // new store with a working disk then repeats the same retry.
    await open({ storage: disk.storage })
      .retry(retryAs(SECOND))
      .catch(() => {});
    hasDied = disk.hasDied();
    await open().retry(retryAs(SECOND));
    const uploads = await open().list(listing);
    // One prepared upload means that the retry exists once and the abandoned upload is no longer
    // offered, wherever the disk failed.
    expect(
      uploads.map(({ state }) => state),
      `died at change ${steps + 1}`,
    ).toEqual(['prepared']);
  }
  // Guards the loop itself: if no failure were ever triggered, it would end after one round and
  // prove nothing.
  expect(steps).toBeGreaterThan(5);
});

describe('a folder with unexpected content', () => {
  // The file name is looked up at the moment of the damage, because only its beginning is fixed.
  const record = () => {
    const name = fs.readdirSync(account(FIRST)).find((entry) => entry.startsWith('record-')) ?? '';
    return account(FIRST, name);
  };
  // The last column holds the uploads that must still be listed. The zeroed image keeps its length
  // and the edited record stays readable JSON, so neither is noticed by size or syntax alone.
  it.each<[string, () => void, string[]]>([
    ['a foreign file beside an image', () => fs.writeFileSync(account(FIRST, 'x.txt'), ''), [FIRST, SECOND]],
    ['a damaged image', () => fs.writeFileSync(account(FIRST, 'source.png'), Buffer.alloc(PNG.length)), [SECOND]],
    ['a missing record', () => fs.rmSync(record()), [SECOND]],
    [
      'an edited record',
      () => fs.writeFileSync(record(), fs.readFileSync(record(), 'utf8').replace('"x": 0', '"x": 7')),
      [SECOND],
    ],
    [
      'a folder behind a link',
      () => {
        // The content stays intact but is reached through a link that leads out of the account's
        // folder, which is enough to set the upload aside.
        fs.renameSync(account(FIRST), path.join(userDataDir, 'elsewhere'));
        fs.symlinkSync(path.join(userDataDir, 'elsewhere'), account(FIRST));
      },
      [SECOND],
    ],
  ])('never blocks other uploads: %s', async (_case, damage, left) => {
    const store = open();
    await store.start(image());
    damage();
    await store.start(image(SECOND));
    expect((await store.list(listing)).map(({ operationId }) => operationId)).toEqual(left);
    // The folder for damaged uploads may not exist if nothing was set aside. Otherwise it holds
    // one entry for each upload missing from the list: 2 - 1 = 1.
    const aside = fs.existsSync(account('damaged')) ? fs.readdirSync(account('damaged')) : [];
    expect(aside).toHaveLength(2 - left.length);
  });

  it('keeps an upload whose leftover from a crash is damaged', async () => {
    await open().start(image());
    const leftover = `${FIRST}.staging-${uuid(99)}`;
    // `head.json` is made as a folder, so it can't be read as a file. Only this leftover is set
    // aside; the finished upload of the same id stays listed.
    fs.mkdirSync(account(leftover, 'head.json'), { recursive: true });
    expect((await open().list(listing)).map(({ operationId }) => operationId)).toEqual([FIRST]);
    expect(fs.readdirSync(account('damaged'))).toEqual([expect.stringContaining(leftover)]);
  });

  it('completes a folder that was never moved into place', async () => {
    const { record: first } = await open().start(image());
    const staging = account(`${FIRST}.staging-${uuid(99)}`);
    // Renaming the finished folder back gives the state just before its last step. The unchanged
    // finalize request id shows that the stored upload was completed and not created anew.
    fs.renameSync(account(FIRST), staging);
    expect((await open().list(listing)).map(({ finalizeRequestId }) => finalizeRequestId)).toEqual([
      first.finalizeRequestId,
    ]);
    fs.renameSync(account(FIRST), staging);
    // One missing byte makes the image incomplete. Such a folder is removed altogether and not
    // kept among the damaged ones, so the account's folder ends up empty.
    fs.truncateSync(path.join(staging, 'source.png'), PNG.length - 1);
    expect(await open().list(listing)).toEqual([]);
    expect(fs.readdirSync(account())).toEqual([]);
  });
});
