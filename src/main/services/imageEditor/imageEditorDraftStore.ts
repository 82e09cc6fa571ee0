/**
 * Stores the drafts of open image documents, in one folder for each account and document. After a crash at any moment,
 * there is a complete draft: files are written before the record that refers to them, and the previous record is kept
 * as a backup.
 */

import { createKeyedQueue } from '../../../shared/async/keyedQueue.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import {
  draftFromWrite,
  type ImageEditorDraft,
  type ImageEditorDraftSummary,
  isDraftFileName,
  isDraftSeq,
  isImageDocId,
  MAX_DRAFT_FILES,
  MAX_FILE_BYTES,
  MAX_JSON_BYTES,
  referencedFiles,
  validateDraft,
} from '../../../shared/imageEditor/draft.ts';
import { isRecord, parsedJson, recordOf } from '../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../supabase/auth/authSessionProvider.ts';
import { isDamage } from '../../utils/damagedFiles.ts';
import { durableFiles } from '../../utils/durableFiles.ts';
import { drawingAccountStorageKey } from '../drawing/drawingAccountScope.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { DraftStoreAccess, OfAccount } from './accountRecords.ts';
import { createTeamDraftSweep } from './imageEditorTeamDraftSweep.ts';
import { createUnattachedJournal } from './imageEditorUnattachedJournal.ts';

/**
 * The account as it was when a request arrived. It is passed along so that later steps can tell
 * whether the account has changed since.
 */
interface DraftScope {
  scope: AccountScope;
  accountKey: string;
}

/**
 * A draft whose files are all present. The bytes are the sum of its files, without the JSON
 * record.
 */
interface StoredCopy {
  draft: ImageEditorDraft;
  bytes: number;
}

export interface DraftStoreParts {
  rootDir: string;
  accountScopeProvider: {
    captureAccountScope(): AccountScope;
    isAccountScopeCurrent?(scope: AccountScope): boolean;
  };
}

/**
 * A write moves through these names. With draft 2 as current and 1 as backup, draft 3 is written
 * to NEXT, draft 2 is copied to BACKUP, and NEXT is renamed to CURRENT.
 */
const CURRENT = 'doc.json';
const NEXT = 'doc.json.next';
const BACKUP = 'doc.json.bak';
const UNSAFE = 'image_editor_draft_failed';

export type ImageEditorDraftStore = ReturnType<typeof createImageEditorDraftStore>;

export function createImageEditorDraftStore({ rootDir, accountScopeProvider }: DraftStoreParts) {
  if (!rootDir || typeof accountScopeProvider?.captureAccountScope !== 'function')
    throw new TypeError('image_editor_draft_store_dependencies_invalid');
  // The queue belongs to this store object, so two stores on the same folder would not wait for
  // each other.
  const queue = createKeyedQueue();
  /** The highest discarded write of each document, so that a slow autosave can't restore a discarded draft. */
  const fences = new Map<string, number>();

  const access: DraftStoreAccess<DraftScope> = {
    // Compares the account that the page expects with the one signed in, so that a request sent
    // before a switch can't reach the drafts of the new account.
    scopeOf(payload) {
      const scope = accountScopeProvider.captureAccountScope();
      if (!scope.userId) throw codedError('image_editor_draft_signed_out');
      if (recordOf(payload).expectedAccountUserId !== scope.userId)
        throw codedError('image_editor_draft_account_changed');
      return { scope, accountKey: drawingAccountStorageKey(scope.userId) };
    },
    // Called again after waiting, since the account can change during any await. A provider
    // without isAccountScopeCurrent passes.
    assertCurrent({ scope }) {
      if (accountScopeProvider.isAccountScopeCurrent?.(scope) === false)
        throw codedError('image_editor_draft_account_changed');
    },
    accountDir: ({ accountKey }) => files.join(rootDir, 'accounts', accountKey),
    // Tasks for one document wait for each other, and other documents go on. The team sweep holds
    // the key of its own record while it calls discard, which waits for the key of a document; one
    // shared key would block both forever.
    serialized: ({ accountKey }, name, task) => queue.run(`${accountKey}:${name}`, task),
  };
  const { scopeOf, assertCurrent, accountDir, serialized } = access;
  const folderOf = (scope: DraftScope, docId: string) => files.join(accountDir(scope), docId);
  const fenceKey = ({ accountKey }: DraftScope, docId: string) => `${accountKey}:${docId}`;

  // Must run in the queue of its document, because it compares numbers first and replaces files
  // later. Refusals are returned for expected cases, while failed file operations throw.
  async function store(scope: DraftScope, draft: ImageEditorDraft, sent: readonly SentFile[]) {
    assertCurrent(scope);
    const { docId, draftSeq, savedAt } = draft;
    const folder = folderOf(scope, docId);
    if (draftSeq <= (fences.get(fenceKey(scope, docId)) ?? 0)) return refusal('image_editor_draft_discarded');
    // A number must be higher than that of the best complete draft: with 2 stored, another 2 is
    // stale and 3 passes. With nothing stored, the comparison is with 0.
    if (draftSeq <= ((await bestCopy(folder, docId))?.draft.draftSeq ?? 0)) return refusal('image_editor_draft_stale');

    await storeFiles(folder, sent);
    // Looks at the folder and not at the files just sent, so a draft may refer to files from
    // earlier writes.
    if (!(await completed(folder, draft))) return refusal('image_editor_draft_file_missing');
    // The last check of the account before the records change. Files stored up to here are not
    // referred to by a record yet.
    assertCurrent(scope);
    const [current, next, backup] = [CURRENT, NEXT, BACKUP].map((name) => files.join(folder, name)) as Triple;
    await files.removeFile(next);
    await durableFiles.writeNew(next, JSON.stringify(draft));
    // Reads the record back before the current one is touched, so a bad write leaves the current
    // draft in place.
    if ((await readRecord(next, docId))?.draftSeq !== draftSeq) {
      await files.removeFile(next);
      return refusal('image_editor_draft_write_verify_failed');
    }
    // Copies instead of renaming, so that the current record doesn't disappear in between. A
    // damaged current record is not copied, as it would overwrite a good backup.
    if (await readRecord(current, docId)) await files.copyFile(current, backup);
    await files.rename(next, current);
    // Makes the rename itself last through a power failure; the content of the record alone is not
    // enough.
    await durableFiles.flushFolder(folder);
    if ((await readRecord(current, docId))?.draftSeq !== draftSeq)
      return refusal('image_editor_draft_commit_verify_failed');
    // Ignore errors: the next write removes the unused files.
    await prune(folder, docId).catch(() => {});
    return { ok: true as const, draftSeq, savedAt };
  }

  const drafts = {
    async write(payload: OfAccount) {
      const scope = scopeOf(payload);
      const { docId, draftSeq, files: sent } = recordOf(payload);
      requireDocId(docId);
      // The result shares memory with the payload, which must not change until the queued write
      // has ended.
      const newFiles = normalizeFiles(sent);
      if (!isDraftSeq(draftSeq)) throw codedError('image_editor_draft_seq_invalid');
      const draft = draftFromWrite(payload, docId, draftSeq);
      if (!draft) throw codedError('image_editor_draft_invalid');
      // Measures the same text that store writes, against the limit with which readRecord reads it
      // back.
      if (Buffer.byteLength(JSON.stringify(draft)) > MAX_JSON_BYTES) throw codedError('image_editor_draft_too_large');
      return serialized(scope, docId, () => store(scope, draft, newFiles));
    },

    async discard(payload: OfAccount & { docId: string; upToSeq?: number }) {
      const scope = scopeOf(payload);
      const { docId, upToSeq } = payload;
      requireDocId(docId);
      return serialized(scope, docId, async () => {
        assertCurrent(scope);
        const folder = folderOf(scope, docId);
        const key = fenceKey(scope, docId);
        const best = (await bestCopy(folder, docId))?.draft.draftSeq ?? 0;
        // The limit can only rise. With an old limit of 0, a request up to 12 and a stored draft
        // 3, it becomes 12; without upToSeq it becomes 3. It is set before the folder is removed,
        // so late writes are refused even if the removal fails.
        fences.set(key, Math.max(fences.get(key) ?? 0, isDraftSeq(upToSeq) ? upToSeq : 0, best));
        await files.removeDir(folder);
        return { ok: true as const };
      });
    },

    async list(payload: OfAccount & { boardId?: ProjectId }) {
      const scope = scopeOf(payload);
      const { boardId } = payload;
      const folder = accountDir(scope);
      const rows: ImageEditorDraftSummary[] = [];
      let totalBytes = 0;
      // An account without drafts has no folder yet, which gives an empty list.
      for (const docId of await files.readDir(folder).catch(() => [])) {
        // The account folder also holds records that aren't drafts, such as the one of the team
        // sweep.
        if (!isImageDocId(docId)) continue;
        // One unreadable draft must not hide the others.
        const copy = await bestCopy(files.join(folder, docId), docId).catch(() => null);
        if (!copy) continue;
        // Counted before the filter by board, so the total covers the whole account.
        totalBytes += copy.bytes;
        if (!boardId || copy.draft.boardId === boardId) rows.push(summaryOf(copy));
      }
      // Keeps the list from reaching the page if the account changed while the folders were read.
      assertCurrent(scope);
      rows.sort((one, other) => compareTexts(other.savedAt, one.savedAt));
      return { ok: true as const, drafts: rows, totalBytes };
    },

    async read(payload: OfAccount & { docId: string }) {
      const scope = scopeOf(payload);
      const { docId } = payload;
      requireDocId(docId);
      // Waits for a running write of this document, so that it doesn't see records halfway through
      // their replacement.
      return serialized(scope, docId, async () => {
        const copy = await bestCopy(folderOf(scope, docId), docId);
        assertCurrent(scope);
        return copy ? { ok: true as const, draft: copy.draft } : refusal('image_editor_draft_missing');
      });
    },

    async readFile(payload: OfAccount & { docId: string; name: string }) {
      const scope = scopeOf(payload);
      const { docId, name } = payload;
      requireDocId(docId);
      // The name becomes part of a path, so this check must come before the join: "../doc.json"
      // would lead out of the folder of files.
      if (!isDraftFileName(name)) throw codedError('image_editor_draft_files_invalid');
      const path = files.join(folderOf(scope, docId), 'files', name);
      if ((await sizeOfFile(path)) === null) return refusal('image_editor_draft_file_missing');
      const bytes = await durableFiles.read(path, { unsafe: UNSAFE, maxBytes: MAX_FILE_BYTES });
      assertCurrent(scope);
      return bytes ? { ok: true as const, bytes } : refusal('image_editor_draft_file_missing');
    },
  };

  // The sweep decides by board, so drafts without a board are left out and are never deleted by
  // it.
  const sweepList = async (account: OfAccount) => {
    const { ok, drafts: rows } = await drafts.list(account);
    return { ok, drafts: rows.flatMap(({ boardId, ...row }) => (boardId ? { ...row, boardId } : [])) };
  };
  return {
    ...drafts,
    ...createUnattachedJournal(access),
    ...createTeamDraftSweep({ ...access, list: sweepList, discard: drafts.discard }),
  };
}

type Triple = [string, string, string];

interface SentFile {
  name: string;
  bytes: Uint8Array;
}

function refusal(error: string) {
  return { ok: false as const, error };
}

/**
 * Document ids become folder names, so each method that takes one calls this before it builds a
 * path.
 */
function requireDocId(docId: unknown): asserts docId is string {
  if (!isImageDocId(docId)) throw codedError('image_editor_draft_doc_invalid');
}

/** Does not copy the bytes. */
export function normalizeFiles(sent: unknown): SentFile[] {
  // A write without files is valid, for example when the draft refers only to files already
  // stored.
  if (sent === undefined || sent === null) return [];
  if (!Array.isArray(sent) || sent.length > MAX_DRAFT_FILES) throw codedError('image_editor_draft_files_invalid');
  return sent.map((entry) => {
    const { name, bytes } = isRecord(entry) ? entry : {};
    const view = bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes;
    // One bad or empty entry rejects the whole write. An empty file would later count as missing
    // and make the draft incomplete.
    const isValid = isDraftFileName(name) && ArrayBuffer.isView(view) && view.byteLength >= 1;
    if (!isValid || view.byteLength > MAX_FILE_BYTES) throw codedError('image_editor_draft_files_invalid');
    // Keeps the offset and length of the view. For a view of 4 bytes inside a larger buffer,
    // passing the buffer alone would store all of it.
    return { name, bytes: new Uint8Array(view.buffer, view.byteOffset, view.byteLength) };
  });
}

async function storeFiles(folder: string, sent: readonly SentFile[]): Promise<void> {
  const folders = [folder, files.join(folder, 'files')] as const;
  for (const each of folders) await durableFiles.openFolder(each, { create: true, unsafe: UNSAFE });
  for (const { name, bytes } of sent) {
    const path = files.join(folders[1], name);
    // The name of a ".bin" file is derived from its content, so an existing file need not be written again.
    if (name.endsWith('.bin') && (await sizeOfFile(path)) !== null) continue;
    // Removes what an interrupted write may have left under the temporary name.
    await files.removeFile(`${path}.tmp`);
    await durableFiles.replace(path, bytes, `${path}.tmp`);
  }
}

/** Returns null unless this is a regular file with content. A power failure can leave an empty file. */
async function sizeOfFile(path: string): Promise<number | null> {
  const status = await durableFiles.statusOf(path);
  return status?.isFile() && status.size > 0 && status.size <= MAX_FILE_BYTES ? status.size : null;
}

/**
 * Returns null if the record is missing or damaged. Throws if it can't be read at the moment: its files would count as
 * unused and be deleted.
 */
async function readRecord(path: string, docId: string): Promise<ImageEditorDraft | null> {
  const bytes = await durableFiles.read(path, { unsafe: UNSAFE, maxBytes: MAX_JSON_BYTES }).catch((error) => {
    // Damage means that this copy is lost, and another may take over. Other errors, such as too
    // many open files, may pass, so they stop the caller.
    if (!isDamage(error)) throw error;
    return null;
  });
  return bytes && validateDraft(parsedJson(bytes.toString('utf8')), docId);
}

/** Returns null if a file of the draft is missing. */
async function completed(folder: string, draft: ImageEditorDraft): Promise<StoredCopy | null> {
  const paths = [...referencedFiles(draft)].map((name) => files.join(folder, 'files', name));
  const sizes = await Promise.all(paths.map(sizeOfFile));
  const known = sizes.filter((size) => size !== null);
  // One missing file is enough: sizes of 6 and null give null, while 6 and 4 give 10 bytes. A
  // draft without files is complete with 0 bytes.
  return known.length === sizes.length ? { draft, bytes: known.reduce((sum, size) => sum + size, 0) } : null;
}

/**
 * Picks the complete draft with the highest number; for equal numbers, the earlier name in the
 * list wins. If the current draft 2 lacks a file and the backup is a complete draft 1, the result
 * is draft 1. The next record counts too, since a crash may have come just before its rename.
 */
async function bestCopy(folder: string, docId: string): Promise<StoredCopy | null> {
  let best: StoredCopy | null = null;
  for (const name of [CURRENT, NEXT, BACKUP]) {
    const draft = await readRecord(files.join(folder, name), docId);
    if (!draft || draft.draftSeq <= (best?.draft.draftSeq ?? 0)) continue;
    best = (await completed(folder, draft)) ?? best;
  }
  return best;
}

async function prune(folder: string, docId: string): Promise<void> {
  // Both records must be read before anything is deleted. If either read throws, no file is
  // removed, because the files of that record would look unused. The next record can be left out,
  // as store has already renamed it.
  const records = await Promise.all([CURRENT, BACKUP].map((name) => readRecord(files.join(folder, name), docId)));
  const used = new Set(records.flatMap((draft) => (draft ? [...referencedFiles(draft)] : [])));
  const stored = files.join(folder, 'files');
  const unused = (await files.readDir(stored).catch(() => [])).filter((name) => !used.has(name));
  // Files that can't be removed now are removed with the next write.
  await Promise.allSettled(unused.map((name) => files.removeFile(files.join(stored, name))));
}

/**
 * Turns missing optional fields into null and takes the size of the picture from the document
 * inside the draft.
 */
function summaryOf({ draft, bytes }: StoredCopy): ImageEditorDraftSummary {
  const { docId, draftSeq, savedAt, boardId = null, nodeId = null, fileName, preview = null } = draft;
  const { width, height } = draft.doc;
  return { docId, draftSeq, savedAt, boardId, nodeId, fileName, width, height, bytes, preview };
}

/**
 * Compares by character code and not by language, so the order is the same on each system. The
 * list swaps the arguments to put the latest time first.
 */
function compareTexts(one: string, other: string): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
