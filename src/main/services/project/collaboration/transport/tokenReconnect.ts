/**
 * Reconnects with a new provider when the access token has been refreshed. A lost network connection is not handled here:
 * the transport reconnects by itself.
 */
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { renewExpiringSession } from '../../../../supabase/auth/sessionRefresh.ts';
import type { ConnectionParts } from '../connectionParts.ts';
import { type ConnectionRecord, hasUnsentEdits } from '../connectionRecord.ts';
import { normalizeAccessToken } from '../inputs.ts';

/** After this time without an answer to an edit, the socket may be dead, for example after standby. */
const SILENCE_MS = 2_000;

/**
 * Both returned functions work on a record that the caller owns. scheduleRevalidation is the
 * periodic check; it calls reconnectWithCurrentToken as soon as the session's token differs from
 * the one in the record.
 */
export function createTokenReconnect(parts: ConnectionParts) {
  /** Returns true if the connection is ready and uses the current token. */
  function reconnectWithCurrentToken(record: ConnectionRecord): Promise<boolean> {
    if (record.closed) return Promise.resolve(false);
    // Callers that arrive during a reconnect share its promise, so the provider is not replaced
    // twice at once.
    if (record.reconnectPromise) return record.reconnectPromise;
    const token = currentToken(record);
    // The token is also null when the account context is no longer current, so both cases close
    // the record.
    if (!token) {
      parts.closeForContextChange(record);
      return Promise.resolve(false);
    }
    if (token === record.accessToken) return Promise.resolve(record.transportReady);
    if (record.ownershipRetry) {
      // The transport is already reconnecting; its next socket will use the new token.
      record.accessToken = token;
      return Promise.resolve(false);
    }
    // Without a provider or a message, the last time counts as 0, so the silence is longer than
    // any limit.
    const lastMessageAt = record.websocketProvider?.lastMessageReceived ?? 0;
    // A last message at 10,000 and a clock at 12,500 give 2,500 ms of silence, which ends the
    // connection; exactly 2,000 ms does not. Without unsent edits, silence does not matter and the
    // provider is simply replaced.
    if (hasUnsentEdits(record) && parts.now() - lastMessageAt > SILENCE_MS) {
      parts.sendEvent(record, { type: 'status', status: 'closed', reason: 'connection_lost' }, { token: false });
      void parts.removeRecord(record);
      return Promise.resolve(false);
    }
    // Cleared after success and failure alike; otherwise the next token would get the old result.
    record.reconnectPromise = reconnect(record, token).finally(() => {
      record.reconnectPromise = null;
    });
    return record.reconnectPromise;
  }

  function currentToken(record: ConnectionRecord): string | null {
    if (!parts.isAccountContextCurrent(record, { token: false })) return null;
    try {
      return normalizeAccessToken(parts.session.getCurrentSession()?.access_token);
    } catch {
      // The token is not valid text, so treat it as missing.
      return null;
    }
  }

  // Replaces the provider under the same record. The old one is destroyed before the new one
  // starts, and the record is marked as not ready first, so nobody takes it for usable in between.
  async function reconnect(record: ConnectionRecord, token: string): Promise<boolean> {
    Object.assign(record, { transportReady: false, ready: false, readyGeneration: null });
    // If the generation was 4, the record now holds 5, and the attempt is logged under 6.
    record.providerGeneration += 1;
    const attempt = parts.diagnostics.start({ generation: record.providerGeneration + 1 });
    parts.destroyProvider(record);
    // The new token must be in the record before startProvider runs. The scope was granted for the
    // old token, so it is cleared too.
    Object.assign(record, { accessToken: token, authorizedScope: null });
    try {
      const { documentId, state, scope } = await parts.startProvider(record, 'reconnect');
      // The record can be closed or the account can change during the wait, so both are checked
      // again before any event is sent.
      if (record.closed) {
        parts.diagnostics.failure(attempt, 'board_collaboration_reconnect_superseded');
        return false;
      }
      if (!parts.isAccountContextCurrent(record)) {
        parts.diagnostics.failure(attempt, 'project_write_account_changed');
        parts.closeForContextChange(record);
        return false;
      }
      parts.sendEvent(record, { type: 'document-state', documentId, state, scope });
      parts.sendEvent(record, { type: 'status', status: 'connected', reason: 'token_refreshed' });
      parts.emitDurableSyncIfReady(record, record.providerGeneration, true);
      parts.diagnostics.success(attempt);
      return true;
    } catch (error) {
      // If the record was closed meanwhile, the error is logged as superseded, and giveUp then
      // does nothing.
      const code = record.closed ? 'board_collaboration_reconnect_superseded' : codeOf(error);
      parts.diagnostics.failure(attempt, code);
      await giveUp(record, code);
      return false;
    }
  }

  async function giveUp(record: ConnectionRecord, code: string | null): Promise<void> {
    // A stopped ownership retry with a pending connection keeps its record; removing it would
    // leave nothing to resume.
    const isWaitingForUser = record.ownershipRetry?.stopped && code === 'board_collaboration_connection_pending';
    if (record.closed || isWaitingForUser) return;
    if (!parts.isAccountContextCurrent(record, { token: false })) {
      parts.closeForContextChange(record);
      return;
    }
    const reason = code ?? 'board_collaboration_reconnect_failed';
    parts.sendEvent(record, { type: 'status', status: 'closed', reason }, { token: false });
    await parts.removeRecord(record);
  }

  function scheduleRevalidation(record: ConnectionRecord): void {
    if (record.revalidateTimer || record.closed) return;
    record.revalidateTimer = setTimeout(() => {
      // Cleared first, because scheduleRevalidation refuses to start while a timer is set, and the
      // call at the end would do nothing.
      record.revalidateTimer = null;
      if (record.closed) return;
      if (!parts.isAccountContextCurrent(record, { token: false })) {
        parts.closeForContextChange(record);
        return;
      }
      // Not awaited: the comparison below uses the token that the session holds right now. A
      // renewal that finishes later is noticed at the next tick.
      void renewExpiringSession();
      if (parts.session.getCurrentSession()?.access_token !== record.accessToken)
        void reconnectWithCurrentToken(record);
      scheduleRevalidation(record);
    }, parts.revalidateMs);
    // The timer alone must not keep the process running.
    record.revalidateTimer.unref();
  }

  return { reconnectWithCurrentToken, scheduleRevalidation };
}
