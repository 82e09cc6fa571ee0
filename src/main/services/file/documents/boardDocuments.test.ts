/*
 * Runs the real upload coordinator on real files in a temporary folder, while the lease client,
 * the requests to the server and the team client are small fakes. The server and lease fakes
 * append to the shared list `steps`, so a test checks the order of an upload by comparing that
 * list. Uploads for team boards are recorded in `teamUploads` instead. Variables such as
 * `answers`, `isOffline` and `expiredUrls` are read at each call, so a test can change them after
 * its coordinator exists. Another coordinator over the same data folder plays the part of a
 * restart.
 */
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type BoardDocumentOutcome, hasDocumentSignature } from '../../../../shared/board/assets/boardDocuments.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { bindAppPaths } from '../../../utils/appPaths.ts';
import type { AccountWriteLeaseClient } from '../../account/accountWriteLeaseClient.ts';
import { rememberChosenFiles } from '../localFileAccess.ts';
import { createBoardDocumentUploadCoordinator } from './boardDocumentUploadCoordinator.ts';
import { createBoardDocumentUploadServerClient } from './boardDocumentUploadServerClient.ts';
import { withRecognizableDeck } from './recognizableDeck.ts';
import { withSourceFile } from './sourceFile.ts';
import type { TeamDocumentClient } from './teamDocument.ts';

// The real function still does the copying. `onCopied` runs before the returned promise resolves,
// so a test can alter the original between the copy and the comparison that `keep` makes
// afterwards.
vi.mock(import('../saveAtomically.ts'), async (load) => {
  const { saveAtomically } = await load();
  return { saveAtomically: (...given) => saveAtomically(...given).then(() => onCopied()) };
});

const OWNER = '11111111-1111-4111-8111-111111111111';
const ID = '22222222-2222-4222-8222-222222222222';
/**
 * It starts with the signature of a PDF, because the content is checked as well as the name. It is
 * plain ASCII, so `PLAN.length` (13) is also its size in bytes.
 */
const PLAN = '%PDF-1.7 plan';
const assetId = createHash('sha256').update(PLAN).digest('hex');
/**
 * Besides identifying the upload, this key names the folder of the copy and the entry in
 * `chosen-documents.json`.
 */
const operationKey = 'operation_of_plan';
const request = { boardId: 'board', sourceFileNodeId: 'node', operationKey, revision: 3 };

let folder: string;
let plan: string;
/**
 * Holds the last path segment of each server request, `put true` or `put false` for each transfer,
 * and the reason given when a lease is released.
 */
let steps: string[];
/** Answers of the server that replace the normal ones. */
let answers: Record<string, unknown>;
/**
 * Runs once the body of a transfer was read completely, but before its status is returned.
 */
let onPut: () => void;
/** Runs after a dropped document was copied. */
let onCopied: () => void;
/** How many of the next transfers have an expired URL. */
let expiredUrls: number;
/**
 * The operation ids that the team client received, in order. A repeated id means that the same
 * upload was continued.
 */
let teamUploads: string[];
/** How many of the team uploads have expired on the server. */
let expiredUploads: number;
/**
 * Makes only the acquisition of a lease fail. The fake server would still answer.
 */
let isOffline: boolean;
const clock = { now: 0 };

// The `data` folder is not created here, because one test has to prepare its content before the
// first upload. The plan must be remembered as chosen, or each import of it would be denied.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarvexbrd-documents-'));
  bindAppPaths({ userDataFolder: join(folder, 'data'), packaged: false, platform: 'linux' });
  plan = join(folder, 'Plan.PDF');
  writeFileSync(plan, PLAN);
  rememberChosenFiles(plan);
  steps = [];
  answers = {};
  teamUploads = [];
  expiredUploads = 0;
  expiredUrls = 0;
  isOffline = false;
  onPut = () => {};
  onCopied = () => {};
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * It has to agree with the plan: the checksum header is the same hash as `assetId`, only in base64
 * instead of hex.
 */
const target = {
  url: `https://bucket.r2.cloudflarestorage.com/users/${OWNER}/documents/${assetId}/${operationKey}.pdf?X-Amz-Signature=x`,
  headers: {
    'cache-control': 'private, no-store',
    'content-length': String(PLAN.length),
    'if-none-match': '*',
    'content-type': 'application/pdf',
    'x-amz-checksum-sha256': Buffer.from(assetId, 'hex').toString('base64'),
  },
  expiresInSeconds: 300,
};
const session = { assetId, sessionId: ID, storageOwnerUserId: OWNER };
/**
 * The answer for a document that is already in storage. Without a target there is nowhere to send
 * bytes to, and nothing to finalize.
 */
const stored = {
  success: true,
  durable: { ...session, assetObjectId: ID, state: 'finalized', reused: true },
  target: null,
};
/**
 * Keyed by the last segment of the request path. An entry in `answers` with the same key takes
 * precedence.
 */
const USUAL: Record<string, unknown> = {
  begin: { success: true, durable: { ...session, state: 'prepared' }, target },
  finalize: { success: true, durable: { assetId, assetObjectId: ID, idempotent: false, createdRemoteAsset: true } },
  cancel: { success: true, durable: { state: 'cancelled', idempotent: false } },
};

function createCoordinator() {
  const leaseClient = {
    acquireWriteLease: vi.fn(async () => {
      if (isOffline) throw codedError('account_write_lease_acquire_uncertain');
      return { releaseCapability: 'c'.repeat(88) };
    }),
    releaseWriteLease: vi.fn(async ({ releaseReason }) => void steps.push(releaseReason)),
  } as unknown as AccountWriteLeaseClient;
  // Only the two network functions are replaced, so the real client still builds the requests and
  // reads the answers.
  const serverClient = createBoardDocumentUploadServerClient({
    async requestJson(path) {
      const step = path.split('/').at(-1) ?? '';
      steps.push(step);
      // An answer may also be a promise, which holds the request back until a test resolves it. An
      // `Error` is thrown like a failed request.
      const answer = answers[step] ?? USUAL[step];
      if (answer instanceof Error) throw answer;
      return answer;
    },
    async fetchImpl(_url, { body }) {
      // Reads the whole stream before answering, so `put true` proves that the bytes arrived
      // complete and unchanged.
      const sent = await new Response(body).text();
      steps.push(`put ${sent === PLAN}`);
      onPut();
      // With `expiredUrls = 1`, the first transfer lowers it to 0 and gets 403, and the second
      // lowers it to -1 and gets 200.
      expiredUrls -= 1;
      return { status: expiredUrls >= 0 ? 403 : 200 };
    },
  });
  const accountProvider = {
    captureAccountScope: () => ({ userId: OWNER, generation: 1 }),
    isAccountScopeCurrent: () => true,
  };
  const teamClient: TeamDocumentClient = {
    async start({ operationId, bytes, mimeType }) {
      // The id is recorded before the check, so refused attempts count too. With `expiredUploads =
      // 1`, the first call fails (1 <= 1) and the second succeeds (2 > 1).
      teamUploads.push(operationId);
      if (teamUploads.length <= expiredUploads) throw codedError('team_asset_upload_expired');
      const id = createHash('sha256').update(bytes).digest('hex');
      const ids = { uploadId: ID, operationId, finalizeRequestId: ID, assetId: id, mimeType, uploaded: true };
      return { ...ids, state: 'verified_pending_snapshot', assetObjectId: null, referenceId: null };
    },
  };
  const now = () => clock.now;
  return createBoardDocumentUploadCoordinator({ accountProvider, leaseClient, serverClient, teamClient, now });
}

it("stores a document of a team board in the team's storage, only once however often it is sent", async () => {
  const { importSource, completeSource } = createCoordinator();
  const ofTeam = { ...request, boardId: 'teamboard_1' };
  const upload = await importSource({ ...ofTeam, filePath: plan });
  expect(upload).toMatchObject({ assetId, assetObjectId: ID, fileName: 'Plan.PDF' });
  // After a crash, the next window starts again with the same operation key.
  await createCoordinator().importSource({ ...ofTeam, filePath: plan });
  // The second entry must equal the first: the new coordinator has to find the operation id of the
  // earlier one, or the team would store the document twice.
  expect(teamUploads).toEqual([expect.stringMatching(/^[\da-f-]{36}$/), teamUploads[0]]);
  await completeSource({ ...ofTeam, assetId, assetObjectId: ID, outcome: 'aborted' });
  // Team boards use neither the lease nor the personal upload requests, not even when the document
  // is aborted.
  expect(steps).toEqual([]);
});

it('starts a new upload for a team document whose upload has expired on the server', async () => {
  expiredUploads = 1;
  const upload = await createCoordinator().importSource({ ...request, boardId: 'teamboard_1', filePath: plan });
  expect(upload).toMatchObject({ assetId, assetObjectId: ID });
  // A retry with the expired id would leave only one distinct value in the set.
  expect(new Set(teamUploads).size).toBe(2);
});

it('starts a new upload for a team document that was changed since its last upload', async () => {
  const ofTeam = { ...request, boardId: 'teamboard_1', filePath: plan };
  await createCoordinator().importSource(ofTeam);
  // The file grows from 13 to 21 bytes, so the kept copy no longer matches in size and is
  // replaced. The operation key stays the same, so only the content can call for a new id.
  appendFileSync(plan, ' changed');
  await createCoordinator().importSource(ofTeam);
  expect(new Set(teamUploads).size).toBe(2);
});

it('stores a document with a lease, and accepts the final result once', async () => {
  const { importSource, completeSource } = createCoordinator();
  const upload = await importSource({ ...request, filePath: plan });
  // `completed` comes from the release of the lease, which must follow the last request to the
  // server.
  expect(steps).toEqual(['begin', 'put true', 'finalize', 'completed']);
  expect(upload).toEqual({
    ...request,
    assetId,
    assetObjectId: ID,
    fileName: 'Plan.PDF',
    kind: 'pdf',
    sizeBytes: PLAN.length,
    createdRemoteAsset: true,
  });
  const complete = (outcome: BoardDocumentOutcome) =>
    completeSource({ ...request, assetId, assetObjectId: ID, outcome });
  expect(await complete('committed')).toEqual({ acknowledged: true, outcome: 'committed' });
  // The first completion used up the record of this upload, so a repeated one is refused instead
  // of being acknowledged again.
  await expect(complete('committed')).rejects.toMatchObject({ code: 'board_document_desktop_completion_unknown' });

  answers.begin = stored;
  // The committed upload can no longer be aborted, so the document is imported again before the
  // other outcome is tried.
  await importSource({ ...request, filePath: plan });
  steps = [];
  expect(await complete('aborted')).toMatchObject({ outcome: 'aborted' });
  expect(steps).toEqual(['cancel', 'completed']);
});

it('asks for a new URL when the one for the bytes has expired', async () => {
  expiredUrls = 1;
  await createCoordinator().importSource({ ...request, filePath: plan });
  // The second `put true` shows that the retry sends the file from its beginning, although the
  // first attempt had already consumed a stream.
  expect(steps).toEqual(['begin', 'put true', 'begin', 'put true', 'finalize', 'completed']);
});

it('sends at most two documents at once', async () => {
  const { promise, resolve } = Promise.withResolvers<unknown>();
  // All four uploads would wait for this one promise, so those that have started stay unfinished
  // until it is resolved.
  answers.begin = promise;
  const { importSource } = createCoordinator();
  const send = (sourceFileNodeId: string) => importSource({ ...request, sourceFileNodeId, filePath: plan });
  const uploads = Promise.all(['one', 'two', 'three', 'four'].map(send));
  const countBegun = (until?: number) => steps.slice(0, until).filter((step) => step === 'begin').length;
  await vi.waitFor(() => expect(countBegun()).toBeGreaterThan(1));
  resolve(USUAL.begin);
  await uploads;
  // Two uploads have begun before the first lease is released, and four in the end. Without a
  // limit, the first number would be higher.
  expect([countBegun(steps.indexOf('completed')), countBegun()]).toEqual([2, 4]);
});

it('removes a document that was abandoned without a connection', async () => {
  const { importSource, completeSource } = createCoordinator();
  await importSource({ ...request, filePath: plan });
  const abort = () => completeSource({ ...request, assetId, assetObjectId: ID, outcome: 'aborted' });
  isOffline = true;
  // The failed attempt must leave the record of the upload in place, or the second `abort` would
  // be refused as unknown.
  await expect(abort()).rejects.toMatchObject({ code: 'account_write_lease_acquire_uncertain' });
  isOffline = false;
  expect(await abort()).toMatchObject({ outcome: 'aborted' });
  expect(steps).toContain('cancel');
});

it('stores a document whose file name begins with a space', async () => {
  const spaced = join(folder, ' Plan.pdf');
  writeFileSync(spaced, PLAN);
  rememberChosenFiles(spaced);
  const upload = await createCoordinator().importSource({ ...request, filePath: spaced });
  // Only the reported name loses its space. The file is still opened by its real path.
  expect(upload).toMatchObject({ fileName: 'Plan.pdf', assetObjectId: ID });
});

it('sends nothing if the owner of the board already has the document', async () => {
  answers.begin = stored;
  expect(await createCoordinator().importSource({ ...request, filePath: plan })).toMatchObject({
    createdRemoteAsset: false,
  });
  expect(steps).toEqual(['begin', 'completed']);
});

// The second column is just a part of the expected error code. The functions in the third run
// inside the test, after `beforeEach` has written the plan and reset `answers`.
it.each([
  ['an address for another document', 'response_uncertain', () => (answers.begin = { ...stored, target })],
  ['a lost answer', 'lost', () => (answers.finalize = codedError('lost'))],
  ['a program with the name of a plan', 'signature_invalid', () => writeFileSync(plan, 'MZ')],
  ['an empty file', 'file_invalid', () => writeFileSync(plan, '')],
])('does not count a document as stored after %s', async (_case, code, prepare) => {
  prepare();
  const failed = createCoordinator().importSource({ ...request, filePath: plan });
  await expect(failed).rejects.toMatchObject({ code: expect.stringContaining(code) });
  // Once bytes were sent, the upload must be cancelled before the lease is released as failed.
  // Otherwise it is enough that no success was reported.
  if (steps.includes('put true')) expect(steps.slice(-2)).toEqual(['cancel', 'failed']);
  else expect(steps).not.toContain('completed');
});

it('uploads only files that the user has selected, also after a restart', async () => {
  const chosenBefore = join(folder, 'Yesterday.pdf');
  writeFileSync(chosenBefore, PLAN);
  const yesterday = { ...request, operationKey: 'operation_of_yesterday', filePath: chosenBefore };
  const denied = { code: 'local_file_access_denied' };
  // This file exists and is a valid plan, but it was never passed to `rememberChosenFiles`.
  await expect(createCoordinator().importSource(yesterday)).rejects.toMatchObject(denied);
  expect(steps).toEqual([]);

  const { importSource, completeSource } = createCoordinator();
  await importSource({ ...request, filePath: plan });
  const store = join(folder, 'data', 'chosen-documents.json');
  const remembered = () => JSON.parse(readFileSync(store, 'utf8'));
  expect(remembered()).toEqual([[operationKey, plan]]);
  await completeSource({ ...request, assetId, assetObjectId: ID, outcome: 'committed' });
  expect(remembered()).toEqual([]);

  // Written by hand, as if the last session had left it. A new coordinator is needed to see it,
  // because each one loads the list once and then keeps it in memory.
  writeFileSync(store, JSON.stringify([[yesterday.operationKey, chosenBefore]]));
  const afterRestart = createCoordinator();
  // An entry permits one pair of key and path. The same path under another key is still denied.
  await expect(afterRestart.importSource({ ...yesterday, operationKey })).rejects.toMatchObject(denied);
  answers.begin = stored;
  expect(await afterRestart.importSource(yesterday)).toMatchObject({ fileName: 'Yesterday.pdf' });
});

it('uploads a dropped document although the user deletes or edits the original before the upload', async () => {
  isOffline = true;
  const uncertain = { code: 'account_write_lease_acquire_uncertain' };
  // The import fails only after the copy was made, which is why the original can be deleted next.
  await expect(createCoordinator().importSource({ ...request, filePath: plan })).rejects.toMatchObject(uncertain);
  rmSync(plan);
  isOffline = false;
  // Puts a different file at the original path in the middle of the transfer. This must not count
  // as a change, because the bytes come from the copy.
  onPut = () => writeFileSync(plan, 'another file with this name');
  const { importSource, completeSource } = createCoordinator(); // after a restart
  expect(await importSource({ ...request, filePath: plan })).toMatchObject({ assetId, fileName: 'Plan.PDF' });
  const copies = join(folder, 'data', 'document-uploads', OWNER);
  expect(readdirSync(copies)).toEqual([operationKey]);
  await completeSource({ ...request, assetId, assetObjectId: ID, outcome: 'committed' });
  expect(readdirSync(copies)).toEqual([]);
});

it('keeps the copy of a document for as long as its upload can continue', async () => {
  isOffline = true;
  await expect(createCoordinator().importSource({ ...request, filePath: plan })).rejects.toThrow();
  const copies = join(folder, 'data', 'document-uploads', OWNER);
  utimesSync(join(copies, operationKey), 1, 1);
  rmSync(plan);
  isOffline = false;
  const afterMonths = createCoordinator();
  // The original is gone, so the expected hash can only come from the copy.
  expect(await afterMonths.importSource({ ...request, filePath: plan })).toMatchObject({ assetId });
  await afterMonths.forgetSource({ operationKey });
  expect(readdirSync(copies)).toEqual([]);
});

it('reads the original if another program was writing it while it was copied', async () => {
  // Has the same length as the plan, so the size cannot give the change away.
  const saved = PLAN.replace('plan', 'edit');
  onCopied = () => writeFileSync(plan, saved);
  // Moves the time of the original far back, so that the write in `onCopied` surely changes it.
  // Two writes in quick succession might otherwise share a timestamp.
  utimesSync(plan, 1, 1);
  const upload = await createCoordinator().importSource({ ...request, boardId: 'teamboard_1', filePath: plan });
  expect(upload.assetId).toBe(createHash('sha256').update(saved).digest('hex'));
});

it('reads the original if there is no space for a copy, and notices if it changes meanwhile', async () => {
  mkdirSync(join(folder, 'data'));
  writeFileSync(join(folder, 'data', 'document-uploads'), ''); // A file, so that no folder can be created.
  // The file grows from 13 to 14 bytes after they were sent. The transfer itself succeeds, and the
  // check that follows it fails.
  onPut = () => appendFileSync(plan, '!');
  const failed = createCoordinator().importSource({ ...request, filePath: plan });
  await expect(failed).rejects.toMatchObject({ code: expect.stringContaining('file_changed') });
  expect(steps.slice(-2)).toEqual(['cancel', 'failed']);
});

it('refuses links to files', async () => {
  const link = join(folder, 'Link.pdf');
  symlinkSync(plan, link);
  // The link counts as chosen, so it is refused for being a link and not for lack of access.
  rememberChosenFiles(link);
  const failed = createCoordinator().importSource({ ...request, filePath: link });
  await expect(failed).rejects.toThrow('board_document_desktop_upload_file_invalid');
});

it('uploads a presentation so that the server recognizes it, even if its key files are near its end', async () => {
  const deck = join(folder, 'Deck.pptx');
  // The order matters: the names are written to the archive in this order, and `level: 0` stores
  // the image uncompressed, so 100,000 bytes lie before the two key files.
  const parts = { 'ppt/media/image.bin': 100_000, '[Content_Types].xml': 10, 'ppt/presentation.xml': 10 };
  const files = Object.entries(parts).map(([name, size]) => [name, new Uint8Array(size)]);
  writeFileSync(deck, zipSync(Object.fromEntries(files), { level: 0 }));
  const isRecognized = (signature: Buffer) => hasDocumentSignature('pptx', signature.toString('latin1'));
  await withSourceFile(deck, async (source) => {
    expect(isRecognized(source.signature)).toBe(false);
    // The copy is closed and its folder deleted when this returns. Its plain fields can still be
    // read, but it could not be sent any more.
    const sent = await withRecognizableDeck(deck, source, async (copy) => copy);
    expect(isRecognized(sent.signature)).toBe(true);
    // Moving files within the archive changes neither the name nor the total size.
    expect(sent).toMatchObject({ fileName: 'Deck.pptx', sizeBytes: source.sizeBytes });
  });
});
