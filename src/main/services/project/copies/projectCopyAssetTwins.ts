/**
 * A copy may contain only assets of its owner. Before a board with other users' images is copied, the server duplicates
 * those images in the object store, without transferring them to this computer.
 */

import { codedError } from '../../../../shared/errors/codedError.ts';
import type { BoardId, ProjectId } from '../../../../shared/ids.ts';
import { isRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import { runAssetWrite as runAccountAssetWrite } from '../../account/accountWriteLeaseExecution.ts';
import { type RequestJson, requestJson as requestApiJson } from '../../ai/server/paidAiServerClient.ts';

export const COPY_SET_ROUTE = '/api/assets/upload-session/copy-set';

export interface AssetTwins {
  wanted: number;
  copied: number;
  /** The number of images that the account already had. */
  reused: number;
  failed: number;
  /** The number of images whose files no longer exist on the server. The copy is made without them. */
  lost: number;
  failure: string | null;
}

export interface AssetTwinsRequest {
  sourceBoardId: ProjectId;
  /** Null selects every canvas of the row. */
  canvasId: BoardId | null;
  /** True if the images are copied to another board row. */
  boardRefs?: boolean;
  expectedAccountScope: AccountScope;
}

interface AssetTwinsOptions {
  runAssetWrite?: typeof runAccountAssetWrite;
  requestJson?: RequestJson;
}

/** Longer than the server's own limit: it starts no further copy after 240 seconds. */
const TIMEOUT_MS = 270_000;
const COUNTS = ['wanted', 'copied', 'reused', 'failed'] as const;

export type ProjectCopyAssetTwins = ReturnType<typeof createProjectCopyAssetTwins>;

export function createProjectCopyAssetTwins({
  runAssetWrite = runAccountAssetWrite,
  requestJson = requestApiJson,
}: AssetTwinsOptions = {}) {
  return Object.freeze({
    prepare({ sourceBoardId, canvasId, boardRefs = false, expectedAccountScope }: AssetTwinsRequest) {
      return runAssetWrite({
        expectedAccountScope,
        async write(lease): Promise<AssetTwins> {
          // The server counts the copies as uploads, which need a lease.
          if (!lease) throw codedError('project_copy_twins_unavailable');
          const { releaseCapability } = lease;
          const body = { releaseCapability, sourceBoardId, ...(canvasId && { canvasId, boardRefs }) };
          return readAnswer(
            await requestJson(COPY_SET_ROUTE, { method: 'POST', body, expectedAccountScope, timeoutMs: TIMEOUT_MS }),
          );
        },
      });
    },
  });
}

function readAnswer(answer: unknown): AssetTwins {
  const { success, failure, lost, ...counts } = recordOf(answer);
  const [wanted = -1, copied = -1, reused = -1, failed = -1] = COUNTS.map((name) => Number(counts[name] ?? -1));
  const isReadable = [wanted, copied, reused, failed].every((count) => Number.isSafeInteger(count) && count >= 0);
  if (!isRecord(answer) || success !== true || !isReadable) throw codedError('project_copy_twins_response_invalid');
  return {
    wanted,
    copied,
    reused,
    failed,
    lost: Number(lost) || 0,
    failure: typeof failure === 'string' ? failure : null,
  };
}
