/**
 * The edit lease of the open document. It is taken with the first edit, so that users who only read don't lock others
 * out.
 */
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { createPageEditLeases } from '../pageEditLeases.ts';
import type { DocumentKind, LeaseStatus, SessionState } from './documentKind.ts';
import { hasUnsentChanges, type OpenDocument } from './openDocument.ts';

/** The server's leases expire after a minute. */
export const RENEW_MS = 20_000;
/** Long enough for the user to pause and think, short enough for a colleague who is waiting. */
const IDLE_MS = 2 * 60_000;

const NOBODY = { displayName: null, email: null, avatarDataUrl: null };

const statusWithoutLease = ({ hasFinishedEditing }: OpenDocument<unknown>) =>
  hasFinishedEditing ? 'view-only' : 'idle';

export type DocumentLease<Content> = ReturnType<typeof createDocumentLease<Content>>;

export function createDocumentLease<Content>({
  kind,
  leases,
  show,
}: {
  kind: DocumentKind<Content>;
  leases: ReturnType<typeof createPageEditLeases>;
  show: (doc: OpenDocument<Content>, state: Partial<SessionState>) => void;
}) {
  /** Returns null once this window has the lease, otherwise why it could not get it. */
  function take(doc: OpenDocument<Content>): Promise<string | null> {
    if (doc.holdsLease) return Promise.resolve(null);
    doc.takingLease ??= acquire(doc).finally(() => {
      doc.takingLease = null;
    });
    return doc.takingLease;
  }

  async function acquire(doc: OpenDocument<Content>, isRetry = false): Promise<string | null> {
    // While somebody else is editing, each retry would hide the notice for a moment.
    const editLeaseStatus = doc.hasFinishedEditing ? 'view-only' : 'acquiring';
    if (!doc.isLocked) show(doc, { editLeaseStatus, editLeaseError: null, idleCloseNotice: null });
    try {
      await leases.hold(doc.id);
    } catch (error) {
      const code = codeOf(error) ?? messageOf(error);
      if (code === kind.errors.locked) {
        const status = await kind.readLease(doc.id);
        const isFree = status.success && !status.locked;
        // The lease has just ended. If the document became read-only until the next check, it would lose what the user types.
        if (isFree && !isRetry) return acquire(doc, true);
        showLock(doc, status.success && status.locked ? status : { locked: true, heldByCurrentUser: false });
      } else {
        doc.isLocked = false;
        const isFinal = kind.errors.final.includes(code);
        // Without a connection, the user may still edit.
        show(doc, {
          editLeaseStatus: isFinal ? 'view-only' : statusWithoutLease(doc),
          editLeaseError: isFinal ? code : null,
        });
      }
      return code;
    }
    doc.holdsLease = true;
    doc.isLocked = false;
    doc.mayBeOutdated = true;
    doc.changedAt = Date.now();
    show(doc, { editLeaseStatus: doc.hasFinishedEditing ? 'view-only' : 'editing', editLeaseHolder: null });
    return null;
  }

  function showLock(doc: OpenDocument<Content>, { locked, heldByCurrentUser, holderProfile }: LeaseStatus): void {
    doc.isLocked = locked;
    doc.isLockedByOwnAccount = locked && heldByCurrentUser;
    if (locked) {
      const editLeaseHolder = { ...(holderProfile ?? NOBODY), heldByCurrentUser };
      show(doc, { editLeaseStatus: 'locked', editLeaseHolder, idleCloseNotice: null });
    } else show(doc, { editLeaseStatus: statusWithoutLease(doc), editLeaseHolder: null });
  }

  async function release(doc: OpenDocument<Content>): Promise<unknown> {
    // Otherwise the answer to a request that is on its way would leave the document locked.
    await doc.takingLease;
    if (!doc.holdsLease) return undefined;
    doc.holdsLease = false;
    show(doc, { editLeaseStatus: statusWithoutLease(doc) });
    return leases.letGo(doc.id);
  }

  return {
    take,
    release,

    /** Keeps the lease alive, or releases it after a pause. Returns false if somebody else may have edited meanwhile. */
    async renew(doc: OpenDocument<Content>): Promise<boolean> {
      // If the content is too large, nothing is sent until the user has acted. If the window stays open until the next day,
      // nobody else could edit the document.
      const isWaitingToSend = hasUnsentChanges(doc) && Boolean(doc.saving || doc.retry);
      if (!isWaitingToSend && Date.now() - doc.changedAt > IDLE_MS) {
        await release(doc);
        show(doc, { idleCloseNotice: doc.id });
        return true;
      }
      const renewed = await kind.renewLease(doc.id);
      if (renewed.success || renewed.error !== kind.errors.leaseLost) return true;
      await release(doc);
      return false;
    },

    /**
     * Returns whether somebody else has the lease, or null if the server did not answer. `beforeUnlock` loads what the
     * last holder has saved: the first letters that the user types into an older version would be lost.
     */
    async lookForHolder(
      doc: OpenDocument<Content>,
      beforeUnlock?: () => Promise<void>,
    ): Promise<boolean | 'deleted' | null> {
      const status = await kind.readLease(doc.id);
      if (!status.success) return kind.errors.final.includes(status.error) ? 'deleted' : null;
      if (doc.holdsLease || doc.takingLease) return false;
      const isLeftover = status.locked && status.heldByCurrentUser && (await leases.releaseLeftover(doc.id));
      const locked = status.locked && !isLeftover;
      if (!locked) await beforeUnlock?.();
      if (!doc.holdsLease && !doc.takingLease) showLock(doc, { ...status, locked });
      return locked;
    },
  };
}
