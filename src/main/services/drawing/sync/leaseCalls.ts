/**
 * Calls for the server's edit lease of a document. Only one program can hold it at a time, and every write must include
 * it.
 */
import type { DrawingLockHolder } from '../../../../shared/drawing/serverStatus.ts';
import { finiteNumberOf, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { cutText } from '../../../../shared/records/texts.ts';
import { type CallContext, type ServerCalls, serverError } from './serverCalls.ts';

/**
 * An acquire attempt ends in exactly one of these. `locked` means that the server reported a
 * holder's lease, and `refused` covers every other answer, with an error code. `revision` is null
 * if the answer contains no usable number.
 */
export type LeaseAnswer =
  | { kind: 'granted'; token: string; revision: number | null }
  | { kind: 'locked'; holder: DrawingLockHolder | null; revision: number | null }
  | { kind: 'refused'; error: string };

export type RefusedLease = Exclude<LeaseAnswer, { kind: 'granted' }>;

export type LeaseCalls = ReturnType<typeof createLeaseCalls>;

/**
 * Keeps no lease state: the token goes back to the caller, who must pass it to `renew` and
 * `release`. The session id stays the same for all calls of one instance.
 */
export function createLeaseCalls({ calls, sessionId }: { calls: ServerCalls; sessionId: string }) {
  // Identifies the lease by document, session and token together. It is also returned, so that
  // other calls can send the same three parameters.
  const proof = (documentId: string, token: string) => ({
    p_document_id: documentId,
    p_holder_session_id: sessionId,
    p_lease_token: token,
  });

  return {
    proof,

    async acquire(context: CallContext, documentId: string): Promise<LeaseAnswer> {
      const holder = { p_document_id: documentId, p_holder_session_id: sessionId };
      const answer = await calls.rpc(context, 'rpc_markup_edit_acquire', holder);
      const token = leaseTokenOf(answer);
      // A grant counts only with a usable token, because nothing could be renewed or released
      // without one. A grant without a token falls through to the checks below.
      if (answer.granted === true && token) return { kind: 'granted', token, revision: revisionOf(answer) };
      if (answer.locked === true) return { kind: 'locked', holder: holderCard(answer), revision: revisionOf(answer) };
      return { kind: 'refused', error: serverError(answer) };
    },

    // False means that the server answered without confirming. A rejected call reaches the caller
    // as a rejection, unlike in `release`.
    async renew(context: CallContext, documentId: string, token: string): Promise<boolean> {
      return (await calls.rpc(context, 'rpc_markup_edit_renew', proof(documentId, token))).success === true;
    },

    // Needs neither token nor session id, so it also works for a document whose lease this session
    // does not have.
    status: (context: CallContext, documentId: string) =>
      calls.rpc(context, 'rpc_markup_edit_status', { p_document_id: documentId }),

    /** Returns false instead of throwing: a lease that cannot be released expires. */
    release(context: CallContext, documentId: string, token: string): Promise<boolean> {
      const released = calls.rpc(context, 'rpc_markup_edit_release', proof(documentId, token));
      // True means only that the call was answered; the answer itself is not read.
      return released.then(
        () => true,
        () => false,
      );
    },
  };
}

/**
 * An empty string counts as no token.
 */
export function leaseTokenOf({ leaseToken }: LooseRecord): string | null {
  return typeof leaseToken === 'string' && leaseToken ? leaseToken : null;
}

export function revisionOf({ revision }: LooseRecord): number | null {
  return finiteNumberOf(revision);
}

/** Returns null if the server does not say who holds the lease. */
export function holderCard({ holderDisplayName, holderEmail }: LooseRecord): DrawingLockHolder | null {
  const displayName = shownText(holderDisplayName, 120);
  const email = shownText(holderEmail, 254);
  // One of the two is enough: a holder with only an email gets a null `displayName`.
  return displayName || email ? { displayName, email } : null;
}

function shownText(value: unknown, maxLength: number): string | null {
  return typeof value === 'string' && value ? cutText(value, maxLength) : null;
}
