/**
 * One office file that is open in an editor. The editor saves a working copy on this computer and knows nothing about
 * the server. The session uploads each save as a new version while it holds the file's edit lease. The copy is deleted
 * only if the server has exactly the same bytes.
 */
import { randomUUID } from 'node:crypto';
import { pause } from '../../../shared/async/pause.ts';
import type { OfficeFileRecord, OfficeFileState } from '../../../shared/channels/officeFiles.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../shared/limits.ts';
import type { OfficeFileKind } from '../../../shared/office/officeFiles.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import type { httpFetch } from '../../utils/http.ts';
import { type OfficeApi, officeError, recordOfFile } from './officeFileApi.ts';
import { type ReadPreview, readOfficeFilePreview } from './officeFilePreview.ts';
import type { OfficeLease, OfficeLeases } from './officeFileRepository.ts';
import { uploadVersion } from './officeFileUpload.ts';

export const POLL_MS = 2_000;
export const RENEW_MS = 10_000;

/** After one of these errors, nothing is uploaded until the file is opened again. */
const STOP_ERRORS = new Set([
  'office_file_edit_lease_lost',
  'office_file_version_conflict',
  'office_file_edit_forbidden',
  'office_file_not_found',
  'personal_storage_quota_exceeded',
  'team_storage_quota_exceeded',
  'project_write_account_changed',
]);

/** Access to the working copy. */
export interface CopyFiles {
  readonly copyPath: string;
  stat(path: string): Promise<{ size: number; mtimeMs: number } | null>;
  readFile(path: string): Promise<Uint8Array>;
  /** Returns false if no editor could open a copy with this content. */
  isEditable(bytes: Uint8Array): boolean;
  /**
   * Removes links to other files, which the editor would load. `hasMissingLinks` is true if the user will miss something
   * because of that. A read-only copy is write-protected: otherwise the editor would save edits that are never uploaded.
   */
  writeCopy(bytes: Uint8Array, options?: { isReadOnly: boolean }): Promise<{ hasMissingLinks: boolean }>;
  /**
   * Returns the path of another file if the user has saved one next to the copy, for example a PDF. Word and Hangul
   * suggest this folder. Such files are kept.
   */
  removeCopy(): Promise<string | null>;
  /**
   * Records that the copy with this fingerprint has the content of this version. After a crash, copies with other
   * content are recognized as unsynced.
   */
  noteSynced(sha256: string, version: number): Promise<unknown>;
}

export interface OfficeFileSessionParts {
  fileId: string;
  api: OfficeApi;
  leases: Pick<OfficeLeases, 'acquire' | 'renew' | 'release'>;
  files: CopyFiles;
  /** Starts the editor. `exited` resolves when it has closed. */
  editor: { open(path: string): Promise<{ exited: Promise<unknown> }> };
  fetchImpl: typeof httpFetch;
  sessionId?: string;
  onState: (state: OfficeFileState) => void;
  readPreview?: ReadPreview;
  /** Returns false if another account is signed in, which must never save this file. */
  isAccountCurrent?: () => boolean;
}

export type OfficeFileSession = ReturnType<typeof createOfficeFileSession>;

/** Uploads the last save of each file that is being edited on this computer. */
const savers = new Map<string, () => Promise<boolean>>();

/**
 * Call it before the server copies office files, because uploads start a few seconds after a save. Otherwise, the copies
 * would lack what the user has just saved. Without `fileIds`, the saves of all open files are uploaded. Returns false if the
 * server still lacks some of them.
 */
export async function uploadOfficeSaves(fileIds: Iterable<string> = savers.keys()): Promise<boolean> {
  const uploaded = await Promise.all([...fileIds].map((fileId) => savers.get(fileId)?.() ?? true));
  return !uploaded.includes(false);
}

type Step = OfficeFileState extends infer State ? Omit<State, 'fileId' | 'version' | 'readOnly' | 'stopped'> : never;

export function createOfficeFileSession({
  fileId,
  api,
  leases,
  files,
  editor,
  fetchImpl,
  sessionId = randomUUID(),
  onState,
  readPreview = readOfficeFilePreview,
  isAccountCurrent = () => true,
}: OfficeFileSessionParts) {
  let kind: OfficeFileKind;
  let lease: OfficeLease | null = null;
  let version = 0;
  /** The fingerprint of the copy while it has no changes that the server doesn't have. */
  let savedSha = '';
  /** Fingerprints of uploads since `version` whose answer may have been lost. */
  const sentShas = new Set<string>();
  /** Size and time of the copy when it was last processed, and at the last poll. */
  let lookedAt: string | null = null;
  let pending: string | null = null;
  let stopped: string | null = null;
  let finished: Promise<boolean> | null = null;
  let timers: NodeJS.Timeout[] = [];
  let tasks: Promise<unknown> = Promise.resolve();
  let renewals: Promise<unknown> = Promise.resolve();
  /** Whether a colleague may have saved a version while this session had no lease. */
  let isVersionUncertain = false;
  let isQuitting = false;
  let skipPreview = () => {};

  /**
   * Skips the preview when the program quits, because rendering a large sheet can take longer than a quit waits, and
   * the upload is more important.
   */
  const previewUntilQuit: ReadPreview = (...file) =>
    new Promise((resolve, reject) => {
      skipPreview = () => resolve(null);
      readPreview(...file).then(resolve, reject);
      // Wait one turn, so that a preview that only has to be read from the file is still used.
      if (isQuitting) setImmediate(skipPreview);
    });

  function queue(task: () => Promise<void>): Promise<void> {
    const run = tasks.then(task);
    tasks = run.catch(logFailure);
    return run;
  }

  function report(step: Step): void {
    onState({ fileId, version, readOnly: lease === null, stopped, ...step } as OfficeFileState);
  }

  function endTimers(): void {
    for (const timer of timers) clearInterval(timer);
    timers = [];
  }

  function stop(code: string): void {
    if (stopped) return;
    stopped = code;
    endTimers();
    // Otherwise, colleagues couldn't edit the file until the lease expires. One that can't be released expires, too.
    if (lease) void leases.release(fileId, sessionId, lease.leaseToken).catch(() => {});
    report({ error: code });
  }

  async function keyOfCopy(): Promise<string | null> {
    const status = await files.stat(files.copyPath);
    return status && `${status.size}:${status.mtimeMs}`;
  }

  async function save(): Promise<void> {
    if (!lease || stopped) return;
    if (!isAccountCurrent()) return stop('project_write_account_changed');
    const key = await keyOfCopy();
    if (key === null) return;
    // The editor may still be writing, so wait until the copy is unchanged for one poll.
    if (key !== pending) {
      pending = key;
      return;
    }
    if (key === lookedAt) return;
    try {
      const bytes = await files.readFile(files.copyPath);
      if (bytes.length === 0) return;
      lookedAt = key;
      // The server refuses such a version each time, so wait until the user has saved a smaller one.
      if (bytes.length > MAX_OFFICE_FILE_BYTES) return report({ error: 'office_file_too_large' });
      const sha = await sha256Of(bytes);
      if (sha === savedSha) return;
      // An editor that is killed while it saves leaves a truncated file, which would replace the good version for everyone.
      if (!files.isEditable(bytes)) return report({ error: 'office_file_damaged' });
      report({ saving: true });
      const saved = await commit(bytes, sha, lease).catch(async (error) => {
        const retaken = codeOf(error) === 'office_file_edit_lease_lost' && (await retakeLease());
        if (!retaken) throw error;
        return commit(bytes, sha, retaken);
      });
      savedSha = sha;
      version = saved.version;
      sentShas.clear();
      await files.noteSynced(sha, version);
      report({ saved: true });
    } catch (error) {
      lookedAt = null;
      const code = codeOf(error) ?? 'office_file_upload_failed';
      if (STOP_ERRORS.has(code)) stop(code);
      else report({ error: code });
    }
  }

  /** Returns whether the server has everything that was saved. */
  async function uploadLastSave(): Promise<boolean> {
    await queue(save);
    if (!stopped && pending !== lookedAt) {
      // The editor may still be writing.
      await pause(POLL_MS);
      await queue(save);
    }
    return isSaved();
  }

  async function commit(bytes: Uint8Array, sha: string, { leaseToken }: OfficeLease): Promise<OfficeFileRecord> {
    const upload = () =>
      uploadVersion({
        api,
        fetchImpl,
        mode: 'commit',
        fileId,
        kind,
        bytes,
        extra: { holderSessionId: sessionId, leaseToken, expectedVersion: version },
        readPreview: previewUntilQuit,
      });
    sentShas.add(sha);
    try {
      return await upload();
    } catch (error) {
      if (codeOf(error) !== 'office_file_version_conflict') throw error;
      // Check whether the newer version is our own upload whose answer was lost.
      const current = recordOfFile(await api.post('/api/office-files/download', { fileId }));
      if (current.sha256 === sha) return current;
      if (!sentShas.has(current.sha256)) throw error;
      version = current.version;
      savedSha = current.sha256;
      return upload();
    }
  }

  async function renew(): Promise<void> {
    const held = lease;
    if (!held || stopped) return;
    if (!isAccountCurrent()) return stop('project_write_account_changed');
    // Without a connection, try again later: the lease lasts longer than a few renewals.
    const renewed = await leases.renew(fileId, sessionId, held.leaseToken).catch(() => null);
    // The session may have ended and released the lease in the meantime.
    if (renewed?.ok === false && lease === held) isVersionUncertain = (await retakeLease()) !== null;
    if (isVersionUncertain) await checkVersion();
  }

  /**
   * Stops if a colleague has saved a newer version. Otherwise, the user would continue in the old one until the next save,
   * and the colleague couldn't edit the file. If the server can't be reached, the next renewal checks again.
   */
  async function checkVersion(): Promise<void> {
    const current = recordOfFile(await api.post('/api/office-files/download', { fileId }));
    isVersionUncertain = false;
    // A save may have finished in the meantime, so `version` can also be the newer one.
    const isOwn = current.version <= version || sentShas.has(current.sha256);
    if (isOwn || !lease || stopped) return;
    stop('office_file_version_conflict');
  }

  /**
   * Takes the lease again after it has expired, because the computer was offline or in standby. Otherwise, nothing that
   * the user writes after that would be uploaded. If a colleague has saved in the meantime, the server refuses our version.
   */
  async function retakeLease(): Promise<OfficeLease | null> {
    // A request that began before the session stopped can fail later. Colleagues would be locked out again.
    if (stopped) return null;
    if (!isAccountCurrent()) {
      stop('project_write_account_changed');
      return null;
    }
    const answer = await leases.acquire(fileId, sessionId);
    if (answer.leaseToken === null) {
      stop(STOP_ERRORS.has(answer.error) ? answer.error : 'office_file_edit_lease_lost');
      return null;
    }
    if (lease && !stopped) {
      lease = answer;
      return lease;
    }
    // The session has stopped or ended meanwhile.
    await leases.release(fileId, sessionId, answer.leaseToken).catch(() => {});
    return null;
  }

  /** Returns whether the server has everything that was saved. */
  function finish({ appQuit }: { appQuit: boolean }): Promise<boolean> {
    finished ??= queue(async () => {
      pending = null;
      await save();
      await save();
    })
      .catch(() => {}) // `save` has already reported the error, and the copy is kept.
      .then(async () => {
        endTimers();
        if (savers.get(fileId) === uploadLastSave) savers.delete(fileId);
        const held = lease;
        lease = null;
        // A lease that can't be released expires.
        if (held) await leases.release(fileId, sessionId, held.leaseToken).catch(() => {});
        const isUploaded = await isSaved();
        const isKept = appQuit || !isUploaded;
        const otherFile = isKept ? null : await files.removeCopy().catch(() => null);
        const keptCopy = isKept ? files.copyPath : null;
        report({ closed: true, keptCopy, ...(otherFile && { otherFile }), ...(appQuit && { appQuit }) });
        return isUploaded;
      });
    return finished;
  }

  async function isSaved(): Promise<boolean> {
    if (!(await files.stat(files.copyPath).catch(() => ({})))) return true;
    const bytes = await files.readFile(files.copyPath).catch(() => null);
    return bytes !== null && (await sha256Of(bytes)) === savedSha;
  }

  /** If the program quits while the file is being opened, no editor may start and no lease may remain. */
  function requireNotFinished(): void {
    if (finished) throw officeError('office_file_not_open');
  }

  async function writeCurrent(prepare: ((file: OfficeFileRecord) => void) | undefined) {
    const { file, bytes } = await downloadCurrent({ api, fetchImpl, fileId, prepare });
    requireNotFinished();
    kind = file.kind;
    version = file.version;
    const written = await files.writeCopy(bytes, { isReadOnly: lease === null });
    // The copy can differ from the server's file, because links were removed. That alone must not create a version.
    savedSha = await sha256Of(await files.readFile(files.copyPath));
    await files.noteSynced(savedSha, version);
    lookedAt = await keyOfCopy();
    pending = lookedAt;
    return written;
  }

  return {
    sessionId,
    /** Returns false if the file was opened as read-only, or if nothing is uploaded anymore. */
    canSave: () => lease !== null && !stopped,

    /** If the user has signed out, this works only after the same user has signed in again. */
    async releaseLease(): Promise<void> {
      if (lease) await leases.release(fileId, sessionId, lease.leaseToken).catch(() => {}); // A lease that can't be released expires.
    },

    /** `prepare` receives the server's record before the copy is written, so that it can choose the path. */
    async open({ prepare }: { prepare?: (file: OfficeFileRecord) => void } = {}) {
      // Take the lease first. A colleague could otherwise save between the download and the lease, and the server would
      // refuse every save of the older version.
      const answer = await leases.acquire(fileId, sessionId).catch(() => null);
      lease = answer?.leaseToken ? answer : null;
      if (lease) {
        // Don't queue this after the saves: the lease would expire during a long upload, and the server would refuse the
        // version.
        const renewLater = () => {
          renewals = renewals.then(renew).catch(logFailure);
        };
        timers = [setInterval(renewLater, RENEW_MS)];
      }
      try {
        const { hasMissingLinks } = await writeCurrent(prepare);
        requireNotFinished();
        const { exited } = await editor.open(files.copyPath);
        if (lease) {
          timers.push(setInterval(() => void queue(save), POLL_MS));
          savers.set(fileId, uploadLastSave);
        }
        const close = () => finish({ appQuit: false });
        exited.then(close, close);
        report({ opened: true });
        return { fileId, version, readOnly: lease === null, ...(hasMissingLinks && { hasMissingLinks }) };
      } catch (error) {
        endTimers();
        if (lease) await leases.release(fileId, sessionId, lease.leaseToken).catch(() => {});
        await files.removeCopy().catch(() => {});
        throw error;
      }
    },

    /** Uploads without rendering a preview. The copy is kept if the editor keeps running after the program has quit. */
    closeForQuit({ isEditorClosed = false } = {}): Promise<boolean> {
      isQuitting = true;
      skipPreview();
      return finish({ appQuit: !isEditorClosed });
    },
  };
}

function logFailure(error: unknown): void {
  console.error('[office-files] a task of an open file failed:', error);
}

/** Downloads the newest version and checks its bytes against the server's record. */
export async function downloadCurrent({
  api,
  fetchImpl,
  fileId,
  prepare,
}: Pick<OfficeFileSessionParts, 'api' | 'fetchImpl' | 'fileId'> & {
  prepare?: ((file: OfficeFileRecord) => void) | undefined;
}): Promise<{ file: OfficeFileRecord; bytes: Uint8Array<ArrayBuffer> }> {
  const failed = () => officeError('office_file_download_failed');
  const answer = await api.post('/api/office-files/download', { fileId });
  const file = recordOfFile(answer);
  const { url } = recordOf(answer.download);
  if (file.id !== fileId || typeof url !== 'string') throw failed();
  prepare?.(file);
  const response = await fetchImpl(url);
  if (!response.ok) throw failed();
  const bytes = new Uint8Array(await response.arrayBuffer());
  if (bytes.length !== file.sizeBytes || (await sha256Of(bytes)) !== file.sha256) throw failed();
  return { file, bytes };
}
