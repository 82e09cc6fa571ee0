/** One open tour that has a cloud copy: its edit lease, and what is known of the copy. */
import { randomUUID } from 'node:crypto';
import type { VrSourceEditor, VrTeamSourceStatus } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../shared/errors/uncertainFailure.ts';
import type { VrSourceBinding } from '../../../../shared/vr/model.ts';
import { requireVrAccountContext, type VrAccountContext } from '../account/vrAccountScope.ts';
import type { SourceState, SourceTarget } from './vrSourceFamilies.ts';
import type { StoredOriginal } from './vrSourceFiles.ts';

export interface VrSourceSession {
  readonly target: SourceTarget;
  readonly localId: string;
  readonly sessionId: string;
  /** Of whoever opened the tour. Timers run for that account or not at all. */
  readonly context: VrAccountContext;
  revision: number;
  savedContentHash: string | undefined;
  /** Files that the cloud copy has, by local id. */
  readonly originals: Map<string, StoredOriginal>;
  /** In milliseconds; 0 without a lease. */
  leaseUntil: number;
  readOnly: boolean;
  editor: VrSourceEditor | null;
  error: string | null;
  dirty: boolean;
  /** Sent again unchanged until the server has answered: it may have taken it the first time. */
  pending: { project: unknown; contentHash: string } | null;
  saving: Promise<void> | null;
  /** The tour was closed. The session ends when its edits are in the cloud, unless it is opened again before. */
  leaving: boolean;
  transfer: { completed: number; total: number } | null;
  timer: NodeJS.Timeout | undefined;
}

/** Whatever the server grants. A program that hangs must not keep a colleague waiting for long. */
const LONGEST_LEASE_MS = 120_000;

/** The window says that the program is offline. */
const SOURCE_UNREACHABLE = 'vr_source_unreachable';

/** After one of these refusals this session can't save any more. Other failures pass, and the next attempt goes on. */
const FINAL_REFUSAL =
  /conflict|revision_|receipt_invalid|binding_invalid|forbidden|source_not_found|read_only|membership|ended|account_changed|account_deletion|organization_unavailable|not_authenticated/;

export function createSession(target: SourceTarget, localId: string, binding: VrSourceBinding | null): VrSourceSession {
  return {
    target,
    localId,
    sessionId: binding?.sessionId ?? randomUUID(),
    context: requireVrAccountContext(),
    revision: binding?.revision ?? 0,
    savedContentHash: binding?.savedContentHash,
    originals: new Map(),
    leaseUntil: 0,
    readOnly: false,
    editor: null,
    error: null,
    dirty: false,
    pending: null,
    saving: null,
    leaving: false,
    transfer: null,
    timer: undefined,
  };
}

export function statusOf(session: VrSourceSession): VrTeamSourceStatus {
  const { localId: projectId, revision, dirty, saving, transfer, editor, error, leaseUntil } = session;
  return {
    projectId,
    revision,
    dirty,
    error,
    editor,
    readOnly: isReadOnly(session),
    saving: saving !== null,
    transfer: transfer && { ...transfer },
    expiresAt: leaseUntil > 0 ? new Date(leaseUntil).toISOString() : null,
  };
}

export function bindingFor(session: VrSourceSession): SourceState {
  const { revision, savedContentHash, pending, sessionId, originals } = session;
  const entries = [...originals];
  return {
    revision,
    savedContentHash,
    ...(pending && { sentContentHash: pending.contentHash }),
    sessionId,
    assetIds: Object.fromEntries(entries.map(([localId, { remoteId }]) => [localId, remoteId])),
    assetHashes: Object.fromEntries(entries.map(([localId, { sha256 }]) => [localId, sha256])),
  };
}

export function isReadOnly({ readOnly, leaseUntil }: VrSourceSession): boolean {
  return readOnly || Date.now() >= leaseUntil;
}

export function requireWritable(session: VrSourceSession, family: string): void {
  if (session.readOnly) throw codedError(session.error ?? `vr_${family}_source_read_only`);
  if (isReadOnly(session)) throw codedError(`vr_${family}_source_lease_required`);
}

export function extendLease(session: VrSourceSession, expiresAt: string | null | undefined): void {
  session.leaseUntil = Math.min(Date.now() + LONGEST_LEASE_MS, Date.parse(expiresAt ?? '') || 0);
}

export function noteFailure(session: VrSourceSession, error: unknown): void {
  session.error = isUnreachable(error) ? SOURCE_UNREACHABLE : (codeOf(error) ?? messageOf(error));
  if (FINAL_REFUSAL.test(session.error)) endWriting(session);
}

/** Without an edit to save, nothing else would tell the window that the connection is back. */
export function noteReachable(session: VrSourceSession): void {
  if (session.error === SOURCE_UNREACHABLE) session.error = null;
}

/** No server said no: the next attempt may succeed. */
export function isUnreachable(error: unknown): boolean {
  if (isUncertain(error) || codeOf(error) === null) return true;
  const { status } = error as { status?: unknown };
  return status === 'timeout' || (typeof status === 'number' && status >= 500);
}

export function endWriting(session: VrSourceSession): void {
  session.readOnly = true;
  clearInterval(session.timer);
}
