/** Reads the account's history from the server, or from the local copy if the server can't be reached. */

import type { HistoryCalls, HistoryKey, HistoryPageAnswer, HistoryStats } from '../../../shared/channels/history.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { buildHistoryDisplayEntry } from '../../../shared/history/historyDisplayEntry.ts';
import type { HistoryDisplayEntry, HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { debugHistory, logRuntimePathsOnce } from './historyDebug.ts';
import { type HistoryParts, isReadDenied } from './historyParts.ts';
import { HISTORY_PAYLOAD_COLUMNS, HOME_HISTORY_LIMIT, historyAnswerOf, readHistoryQuery } from './historyQuery.ts';
import { buildHistoryStats, localMonthsOf } from './historyStats.ts';
import { retentionStartOf } from './remote/historyRetention.ts';
import type { HistoryUser } from './remote/remoteHistoryReads.ts';
import { type EndFrameRecoveryOptions, recoverVideoHistoryEndFrame } from './remote/videoEndFrames.ts';

/**
 * Counted after duplicates are removed. A longer request is refused as a whole, not cut.
 */
const MOST_RECIPES = 200;

/** How to read one entry: completely, or as the detail view shows it. */
interface Form<Entry extends object> {
  operation: string;
  /**
   * Resolves to null if the server has no such entry, and rejects if the read fails.
   */
  fetch: (user: HistoryUser, key: string) => Promise<Entry | null>;
  /** Throws if the local copy lacks fields of this form. */
  ofCopy: (entry: HistoryEntry) => Entry;
  recovery: Partial<EndFrameRecoveryOptions>;
  /** Saves the server's entry in the local copy. */
  keep?: (entry: Entry, operation: string) => Promise<unknown>;
}

/**
 * The reads share one pattern: check access, ask the server, and use the local copy if there is no
 * access or the request fails. A denied read gives an empty result instead. `getOwnRecipes` is the
 * exception and reports a reason.
 */
export function createHistoryReads(parts: HistoryParts) {
  const { accounts, local, reads, retention, resolveHistoryUserReadAccess: resolveAccess } = parts;

  /** Runs in the background, so that the history is shown without waiting. Never throws. */
  const pruneMeanwhile = (user: HistoryUser) => void retention.syncHistoryRetention(user);

  const full: Form<HistoryEntry> = {
    operation: 'history:get-by-id',
    fetch: (user, key) => {
      pruneMeanwhile(user);
      return reads.fetchHistoryEntryByKey(user, key);
    },
    ofCopy(entry) {
      // An entry saved from a list lacks fields such as the prompt. Returning it as whole would
      // make them look empty, so the lookup rejects.
      if (local.isComplete(entry.id)) return entry;
      throw codedError('history_details_unavailable');
    },
    recovery: {},
    keep: (entry, operation) => local.saveEntriesToCache([entry], operation),
  };
  // Has no `keep`, so this reduced form is never saved over a full entry.
  const display: Form<HistoryDisplayEntry> = {
    operation: 'history:get-display-by-id',
    fetch: reads.fetchHistoryDisplayEntryByKey,
    ofCopy: buildHistoryDisplayEntry,
    recovery: { allowUnknownSourceMode: true, includeConnectedNode: false },
  };

  async function lookUp<Entry extends object>(payload: HistoryKey, form: Form<Entry>): Promise<Entry | null> {
    const { operation, keep, ofCopy } = form;
    // The first name with a text wins, in this order. For example, { id: '', nodeId: 'n1' } looks
    // up 'n1'.
    const key = [payload.historyId, payload.id, payload.key, payload.nodeId].map(textOf).find(Boolean);
    if (!key) return null;
    const copy = () => {
      const entry = local.getLocalHistoryEntryByKey(key);
      // An entry missing from the copy gives null. Only one that exists but is incomplete makes
      // `ofCopy` throw.
      return entry && ofCopy(entry);
    };
    const { user } = await resolveAccess();
    if (!user) return copy();

    let fetched: Entry | null;
    try {
      fetched = await form.fetch(user, key);
    } catch (error) {
      // The caller sees a denied entry as one that does not exist, even if the copy has it.
      if (isReadDenied(operation, error)) return null;
      console.warn(`[${operation}] Supabase read failed; using SQLite fallback:`, messageOf(error));
      return copy();
    }
    // The server answered but may not have the entry, so the copy is still tried.
    const found = fetched ?? copy();
    if (!found) return null;
    const { entry, recovered } = await recoverEndFrame(found, user, form);
    // The server's entry is saved after recovery, so the copy gets the end frame too. An entry
    // that came from the copy is saved again only if recovery changed it.
    if (fetched) await keep?.(entry, operation);
    else if (recovered) await keep?.(entry, `${operation}-video-end-recovery`);
    return entry;
  }

  async function recoverEndFrame<Entry extends object>(
    entry: Entry,
    { userId }: HistoryUser,
    { operation, recovery }: Form<Entry>,
  ) {
    try {
      return await recoverVideoHistoryEndFrame(entry, {
        userId,
        findEndAssetId: parts.findEndAssetId,
        ...recovery,
      });
    } catch (error) {
      console.warn(`[${operation}] Video end frame recovery failed:`, messageOf(error));
      // The lookup fails as a whole, and nothing is saved, because `keep` runs only after
      // recovery.
      throw error;
    }
  }

  async function query(filters: unknown): Promise<HistoryEntry[] | HistoryPageAnswer> {
    logRuntimePathsOnce('history:query');
    const wanted = readHistoryQuery(recordOf(filters));
    // Captured before the first wait, so that a change of account during any later step is
    // noticed.
    const account = accounts.captureAccountScope();
    const isCurrent = () => accounts.isAccountScopeCurrent(account);
    const accountChanged = () =>
      historyAnswerOf(wanted, [], {
        source: 'account-changed',
        reason: 'history_account_changed',
        total: 0,
        hasMore: false,
      });
    // Without a second argument both reasons are equal, as for 'no-user'. A failed request gives
    // 'supabase-error' and the server's message.
    const fromCopy = async (reason: string | null, fallbackReason = reason) => {
      const { entries, total, hasMore } = await parts.listLocal(wanted, account.userId);
      // The account can also change while the local list is being read.
      if (!isCurrent()) return accountChanged();
      const about = { source: 'sqlite-fallback', reason, fallbackReason, total: total ?? entries.length, hasMore };
      return historyAnswerOf(wanted, entries, about);
    };

    const { user, reason } = await resolveAccess();
    if (!isCurrent()) return accountChanged();
    if (!user) return fromCopy(reason);
    try {
      pruneMeanwhile(user);
      const page = await reads.fetchRemoteHistory(user, wanted);
      // Must come before the saving below, or rows of the previous account would be stored after
      // the change.
      if (!isCurrent()) return accountChanged();
      const { entries, total, hasMore } = page;
      // Only the detail payload has all columns. Other lists pass their column names, so that
      // fields they lack, such as the prompt, stay as they are in the copy.
      if (wanted.payload === 'detail') await local.saveEntriesToCache(entries, 'history:query');
      // Save the rows in the background, because the history would be empty offline without them.
      else void local.saveListedEntries(entries, HISTORY_PAYLOAD_COLUMNS[wanted.payload]);
      // The metadata must describe the fixed home page, not the requested or default size. If
      // `hasMore` is null and the total is 12, a size of 10 gives true, but the default of 100
      // would give false.
      const answered = wanted.kind === 'home' ? { ...wanted, page: 0, pageSize: HOME_HISTORY_LIMIT } : wanted;
      return historyAnswerOf(answered, entries, { source: 'remote', total: total ?? entries.length, hasMore });
    } catch (error) {
      // Checked before the other causes, because a request can fail just because the account
      // changed, and the copy must not answer then.
      if (!isCurrent() || codeOf(error) === 'history_account_changed') return accountChanged();
      if (isReadDenied('history:query', error)) {
        const denied = { source: 'supabase-error', reason: 'rls-denied', total: 0, hasMore: false };
        return historyAnswerOf(wanted, [], { ...denied, fallbackReason: messageOf(error) || 'rls-denied' });
      }
      console.warn('[history:query] Supabase read failed; using SQLite fallback:', messageOf(error));
      return fromCopy('supabase-error', messageOf(error) || 'supabase-error');
    }
  }

  /**
   * Uses only the server's answer, never the local copy: a board deletes its own recipe once the history is known to
   * have it.
   */
  async function getOwnRecipes(payload: unknown): Promise<HistoryCalls['history:get-own-recipes']['answer']> {
    const ids = [...new Set(listOf(recordOf(payload).historyIds).map(textOf).filter(Boolean))];
    // Needs no account, because nothing is asked.
    if (ids.length === 0) return { ok: true, entries: [] };
    if (ids.length > MOST_RECIPES) return { ok: false, reason: 'history_recipe_ids_too_many' };
    const { user, reason } = await resolveAccess();
    if (!user) return { ok: false, reason: reason ?? 'auth_required' };
    // Awaited here, unlike in the other reads, because the start of the period limits which
    // recipes are fetched.
    const keptSince = retentionStartOf(await retention.syncHistoryRetention(user));
    // Undefined means unknown, which differs from having no limit: the read goes ahead if
    // retention is switched off.
    if (keptSince === undefined) return { ok: false, reason: 'history_retention_unknown' };
    try {
      return { ok: true, entries: await reads.fetchOwnHistoryRecipes(user, ids, keptSince) };
    } catch (error) {
      // A failure must not look like an empty list, which would mean that the server lacks the
      // recipes.
      return { ok: false, reason: codeOf(error) ?? 'history_read_failed' };
    }
  }

  async function stats(): Promise<HistoryStats> {
    const { user, reason } = await resolveAccess();
    if (!user) return local.getLocalHistoryStats('sqlite-fallback', reason);
    try {
      const columns = 'type, status, engine_name, created_at';
      const { rows, pages } = await reads.fetchHistoryRowsForAggregation(user, columns);
      // Both counts come from the rows that were fetched, not from a separate count by the server.
      const counted = { remoteRowCount: rows.length, remoteTotal: rows.length, remotePages: pages };
      return { ...buildHistoryStats(rows, 'remote', null), ...counted };
    } catch (error) {
      if (!isReadDenied('history:stats', error)) return local.getLocalHistoryStats('sqlite-fallback', 'supabase-error');
      // A denied read gives statistics over no rows, with the error code to tell them from an
      // empty history.
      return { ...buildHistoryStats([], 'supabase-error', 'rls-denied'), errorCode: codeOf(error) };
    }
  }

  async function listMonths(): Promise<string[]> {
    const { user, reason } = await resolveAccess();
    if (!user) return localMonths(reason);
    try {
      const { rows } = await reads.fetchHistoryRowsForAggregation(user, 'created_at');
      // Months follow this computer's time zone: 20:00 UTC on 31 December is already January in
      // Seoul.
      return localMonthsOf(rows.map((row) => row.created_at));
    } catch (error) {
      return isReadDenied('history:list-months', error) ? [] : localMonths('supabase-error');
    }
  }

  // The reason goes only to the debug log, since the answer is a bare list.
  function localMonths(reason: string | null): string[] {
    const months = local.getLocalHistoryMonths();
    debugHistory('[history:list-months] returned rows:', { source: 'sqlite-fallback', reason, count: months.length });
    return months;
  }

  return {
    getById: (payload: HistoryKey) => lookUp(payload, full),
    getDisplayById: (payload: HistoryKey) => lookUp(payload, display),
    getOwnRecipes,
    query,
    stats,
    listMonths,
  };
}
