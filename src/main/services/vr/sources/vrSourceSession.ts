/** The state of an open tour with a cloud copy: its edit lease, and what is known about the copy. */
import { randomUUID } from 'node:crypto';
import type { VrSourceEditor, VrTeamSourceStatus } from '../../../../shared/channels/vrBuilder.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { isUncertain } from '../../../../shared/errors/uncertainFailure.ts';
import type { VrSourceBinding } from '../../../../shared/vr/model.ts';
import { serverNow } from '../../../utils/serverClock.ts';
import { requireVrAccountContext, type VrAccountContext } from '../account/vrAccountScope.ts';
import type { SourceState, SourceTarget } from './vrSourceFamilies.ts';
import type { StoredOriginal } from './vrSourceFiles.ts';

export interface VrSourceSession {
  readonly target: SourceTarget;
  readonly localId: string;
  readonly sessionId: string;
  /** The context of the user who opened the tour. Timers run only for that account. */
  readonly context: VrAccountContext;
  revision: number;
  savedContentHash: string | undefined;
  /** The files in the cloud copy, by local id. */
  readonly originals: Map<string, StoredOriginal>;
  /** The server's time in milliseconds; 0 without a lease. */
  leaseUntil: number;
  readOnly: boolean;
  editor: VrSourceEditor | null;
  error: string | null;
  dirty: boolean;
  /**
   * Null after the two copies have been compared. Before that, nothing is sent, and edits are accepted unless the user
   * has chosen the cloud copy.
   */
  opening: 'keep-edits' | 'discard-edits' | null;
  /** Repeated unchanged until the server answers, because the server may have stored it the first time. */
  pending: { project: unknown; contentHash: string } | null;
  saving: Promise<void> | null;
  /**
   * True after the tour was closed. The session ends when its edits are in the cloud, unless the tour is opened again
   * before.
   */
  leaving: boolean;
  transfer: { completed: number; total: number } | null;
  timer: NodeJS.Timeout | undefined;
}

/**
 * The maximum length of a lease, even if the server grants more, so that a program that hangs does not lock out others
 * for long.
 */
const LONGEST_LEASE_MS = 120_000;

/** With this code, the window shows that the program is offline. */
export const SOURCE_UNREACHABLE = 'vr_source_unreachable';

/** After one of these errors, the session can't save any more. After any other error, the next attempt may succeed. */
const FINAL_REFUSAL =
  /conflict|revision_|receipt_invalid|binding_invalid|forbidden|source_not_found|read_only|membership|ended|account_changed|account_deletion|organization_unavailable|not_authenticated/;

const SIGNED_OUT = /account_changed|not_authenticated|auth_session/;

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
    opening: 'keep-edits',
    pending: null,
    saving: null,
    leaving: false,
    transfer: null,
    timer: undefined,
  };
}

/** Continues a session after the same user has signed in again. Errors from the time without a sign-in are cleared. */
export function resumeSession(earlier: VrSourceSession): VrSourceSession {
  const wasSignedOut = SIGNED_OUT.test(earlier.error ?? '');
  return {
    ...earlier,
    ...(wasSignedOut && { error: null, readOnly: earlier.editor !== null }),
    context: requireVrAccountContext(),
    saving: null,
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
  return readOnly || serverNow() >= leaseUntil;
}

export function requireWritable(session: VrSourceSession, family: string): void {
  if (session.readOnly) throw codedError(session.error ?? `vr_${family}_source_read_only`);
  if (isReadOnly(session)) throw codedError(`vr_${family}_source_lease_required`);
}

export function extendLease(session: VrSourceSession, expiresAt: string | null | undefined): void {
  session.leaseUntil = Math.min(serverNow() + LONGEST_LEASE_MS, Date.parse(expiresAt ?? '') || 0);
}

export function recordFailure(session: VrSourceSession, error: unknown): void {
  session.error = isUnreachable(error) ? SOURCE_UNREACHABLE : (codeOf(error) ?? messageOf(error));
  if (!FINAL_REFUSAL.test(session.error)) return;
  // If another user is editing, the timer continues and finds out when that ends.
  if (session.editor) session.readOnly = true;
  else makeReadOnly(session);
}

/** Clears the "offline" state. Without an edit to save, nothing else would do that. */
export function clearUnreachableError(session: VrSourceSession): void {
  if (session.error === SOURCE_UNREACHABLE) session.error = null;
}

/** Returns whether the error was not a refusal by the server, so that the next attempt may succeed. */
export function isUnreachable(error: unknown): boolean {
  if (isUncertain(error) || codeOf(error) === null) return true;
  const { status } = error as { status?: unknown };
  return status === 'timeout' || (typeof status === 'number' && status >= 500);
}

export function makeReadOnly(session: VrSourceSession): void {
  session.readOnly = true;
  clearInterval(session.timer);
}
