/** Uploads edits that were saved while no session of their file was open. */

import { randomUUID } from 'node:crypto';
import type { OfficeFileRecord, UnsyncedOfficeEdit } from '../../../shared/channels/officeFiles.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../shared/limits.ts';
import { type OfficeFileKind, titleOfOfficeName } from '../../../shared/office/officeFiles.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import type { httpFetch } from '../../utils/http.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import { requireEditableKind } from './intake/officeKind.ts';
import { type OfficeApi, recordOfFile } from './officeFileApi.ts';
import type { ReadPreview } from './officeFilePreview.ts';
import type { OfficeLeaseRefusal, OfficeLeases } from './officeFileRepository.ts';
import { RENEW_MS } from './officeFileSession.ts';
import { uploadVersion } from './officeFileUpload.ts';
import { findUnsyncedCopies, finishUnsyncedCopy, isOpenInLibreOffice } from './workingCopies.ts';

export interface NewVersionsParts {
  api: OfficeApi;
  fetchImpl: typeof httpFetch;
  leases: OfficeLeases;
  readPreview: ReadPreview;
}

interface VersionContent {
  kind: OfficeFileKind;
  bytes: Uint8Array;
  /** Refuses the content if the file has another version by now. */
  baseVersion?: number | null;
}

export function createNewVersions({ api, fetchImpl, leases, readPreview }: NewVersionsParts) {
  async function save(fileId: string, { kind, bytes, baseVersion }: VersionContent): Promise<OfficeFileRecord> {
    const holderSessionId = randomUUID();
    const lease = await leases.acquire(fileId, holderSessionId);
    if (!lease.leaseToken) {
      // The user has the file open on another computer, or that one has just crashed.
      const isOwn = (await leases.status(fileId)).heldByCurrentUser === true;
      throw codedError(isOwn ? 'office_file_own_lease' : (lease as OfficeLeaseRefusal).error);
    }
    const { leaseToken } = lease;
    // A large file takes longer than the lease lasts. If the renewal fails, the server refuses the version.
    const renew = () => void leases.renew(fileId, holderSessionId, leaseToken).catch(() => {});
    const renewals = setInterval(renew, RENEW_MS);
    try {
      const current = recordOfFile(await api.post('/api/office-files/download', { fileId }));
      if (current.sha256 === (await sha256Of(bytes))) return current;
      if (baseVersion !== undefined && baseVersion !== current.version)
        throw codedError('office_file_version_conflict');
      const extra = { holderSessionId, leaseToken, expectedVersion: current.version };
      return await uploadVersion({ api, fetchImpl, mode: 'commit', fileId, kind, bytes, extra, readPreview });
    } finally {
      clearInterval(renewals);
      await leases.release(fileId, holderSessionId, leaseToken).catch(() => {}); // A lease that can't be released expires.
    }
  }

  return {
    /**
     * Returns the edits of all files, of one file, or of a project. Leaves out copies that are still open in LibreOffice,
     * unless the user is about to read or copy the file or the project.
     */
    async listUnsynced(
      userId: string,
      { fileId, boardId }: { fileId?: string | undefined; boardId?: ProjectId | undefined } = {},
    ): Promise<UnsyncedOfficeEdit[]> {
      const edits: UnsyncedOfficeEdit[] = [];
      for (const copy of await findUnsyncedCopies(userId, fileId)) {
        if (boardId && copy.boardId !== boardId) continue;
        if (!fileId && !boardId && (await isOpenInLibreOffice(copy.path))) continue;
        const { path, savedAt } = copy;
        const title = titleOfOfficeName(files.basename(path));
        edits.push({ fileId: copy.fileId, title, path, savedAt: new Date(savedAt).toISOString() });
      }
      return edits;
    },

    /**
     * `store` uploads the edits and returns the record of the file that contains them now. It also receives the project
     * in which the user has opened the file.
     */
    async uploadEdits(
      userId: string,
      fileId: string,
      store: (edits: VersionContent, boardId: ProjectId | null) => Promise<OfficeFileRecord> = (edits) =>
        save(fileId, edits),
    ): Promise<OfficeFileRecord> {
      const [copy] = await findUnsyncedCopies(userId, fileId);
      if (!copy) throw codedError('office_file_edits_missing');
      const { path, baseVersion, boardId } = copy;
      const bytes = await files.readFile(path);
      if (bytes.length > MAX_OFFICE_FILE_BYTES) throw codedError('office_file_too_large');
      const kind = requireEditableKind(files.basename(path), bytes);
      const file = await store({ kind, bytes, baseVersion }, boardId);
      await finishUnsyncedCopy(copy, await sha256Of(bytes), file.version);
      return file;
    },
  };
}
