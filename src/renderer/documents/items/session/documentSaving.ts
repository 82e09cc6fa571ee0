/** Sends the edits of the open document to the server: writes a draft on this computer, takes the lease, and saves. */
import { isAccountScopeCurrent } from '../../../bridge/index.ts';
import type { DocumentKind, SessionState } from './documentKind.ts';
import type { DocumentLease } from './documentLease.ts';
import { hasUnsentChanges, type OpenDocument, removeDraft, type SaveOutcome, writeDraft } from './openDocument.ts';

const RETRY_MS = 8_000;
/** The server may refuse a save that should succeed; it is then sent again later instead of at once. */
const MAX_REFUSALS = 4;

/** The last changes are neither on the server nor in the storage of this computer. */
export const DRAFT_REFUSED = 'document_draft_refused';

export function createDocumentSaving<Content>({
  kind,
  lease,
  show,
  isOpen,
  saveAfterPause,
  chooseDraft,
}: {
  kind: DocumentKind<Content>;
  lease: DocumentLease<Content>;
  show: (doc: OpenDocument<Content>, state: Partial<SessionState>) => void;
  isOpen: (doc: OpenDocument<Content>) => boolean;
  saveAfterPause: () => void;
  chooseDraft: (doc: OpenDocument<Content>) => Promise<void>;
}) {
  async function persist(doc: OpenDocument<Content>): Promise<void> {
    await chooseDraft(doc);
    // In the meantime, a save may have sent the changes and removed their draft.
    if (!hasUnsentChanges(doc)) return;
    doc.isDraftRefused = !(await writeDraft(doc));
    if (doc.conflict || doc.retry) show(doc, { isUnkept: doc.isDraftRefused });
  }

  function save(doc: OpenDocument<Content>): Promise<SaveOutcome> {
    clearTimeout(doc.retry);
    doc.retry = undefined;
    doc.saving ??= saveAll(doc).finally(() => {
      doc.saving = null;
    });
    return doc.saving;
  }

  async function saveAll(doc: OpenDocument<Content>): Promise<SaveOutcome> {
    let refusals = 0;
    while (hasUnsentChanges(doc)) {
      if (!isAccountScopeCurrent(doc.account)) return { success: false, error: 'account_changed' };
      const { version } = doc;
      show(doc, { contentSaveStatus: 'saving', contentSaveError: null, saving: true });
      const refusal = (await takeLease(doc)) ?? (await sendTitle(doc)) ?? (await sendContent(doc));
      refusals = refusal === null ? 0 : refusals + 1;
      if (refusal !== null && (refusals === MAX_REFUSALS || !(await canSendAgain(doc, refusal)))) {
        if (refusals === MAX_REFUSALS) retryLater(doc, refusal);
        await persist(doc);
        show(doc, { saving: false, isUnkept: doc.isDraftRefused });
        return { success: false, error: doc.isDraftRefused ? DRAFT_REFUSED : refusal };
      }
      if (refusal === null && doc.version !== version && hasUnsentChanges(doc) && isOpen(doc)) {
        // The user is still typing: one save for each pause, not for each letter.
        saveAfterPause();
        return { success: true };
      }
      // Removed before "saved" is shown: the draft of an older revision would look like a conflict after a kill.
      if (!hasUnsentChanges(doc)) await removeDraft(doc);
    }
    doc.conflict = null;
    show(doc, { contentSaveStatus: 'saved', contentSaveError: null, saving: false, isUnkept: false });
    if (doc.hasFinishedEditing) await lease.release(doc);
    return { success: true };
  }

  async function takeLease(doc: OpenDocument<Content>): Promise<string | null> {
    const refusal = await lease.take(doc);
    // Nobody else is editing anymore. Otherwise, later edits would still wait for that, for example if this save fails.
    if (refusal === null) doc.conflict = null;
    return refusal;
  }

  async function sendTitle(doc: OpenDocument<Content>): Promise<string | null> {
    const { title } = doc;
    if (title === null) return null;
    const answer = await kind.rename(doc.id, title);
    if (!answer.success) return answer.error;
    doc.storedTitle = title;
    if (doc.title === title) doc.title = null;
    show(doc, { unsentTitle: doc.title });
    return null;
  }

  async function sendContent(doc: OpenDocument<Content>): Promise<string | null> {
    // The editor of an open document reports later changes itself.
    if (kind.completeContent && !isOpen(doc) && doc.isDirty && doc.content !== null) {
      doc.content = await kind.completeContent(doc.content);
      if (!isAccountScopeCurrent(doc.account)) return 'account_changed';
    }
    const { content, version, revision } = doc;
    if (!doc.isDirty || content === null) return null;
    doc.unanswered.add(kind.fingerprint(content));
    // If the program is killed before the answer arrives, only the draft tells that the new revision is our own.
    await persist(doc);
    const answer = await kind.save(doc.id, content, revision);
    doc.revision = answer.revision ?? revision;
    if (!answer.success) return answer.error;
    doc.unanswered.clear();
    doc.mayBeOutdated = false;
    if (doc.version === version) doc.isDirty = false;
    return null;
  }

  async function canSendAgain(doc: OpenDocument<Content>, refusal: string): Promise<boolean> {
    const { errors } = kind;
    if (refusal === errors.leaseLost) {
      // The lease expired, for example while the computer slept or was offline. If somebody else edited in the
      // meantime, the next attempt fails because of their lease or their newer revision.
      await lease.release(doc);
      return true;
    }
    if (refusal.includes(errors.conflict)) {
      const answer = await kind.read(doc.id);
      if (!answer.success) {
        retryLater(doc, answer.error);
        return false;
      }
      const { revision, content } = answer.document;
      if (doc.unanswered.has(kind.fingerprint(content))) {
        doc.revision = revision;
        return true;
      }
      showConflict(doc, errors.conflict);
    } else if (refusal === errors.locked || errors.final.includes(refusal)) showConflict(doc, refusal);
    else retryLater(doc, refusal);
    return false;
  }

  /**
   * A lease of the same account, for example of a program that was killed, expires by itself. The user does not have to
   * decide anything.
   */
  function showConflict(doc: OpenDocument<Content>, error: string): void {
    doc.conflict = error;
    const isWaiting = error === kind.errors.locked && doc.isLockedByOwnAccount;
    show(doc, { contentSaveStatus: isWaiting ? 'waiting' : 'conflict', contentSaveError: error });
    // Nothing is sent until the user has decided, which can take until the next day.
    void lease.release(doc);
  }

  function retryLater(doc: OpenDocument<Content>, error: string): void {
    show(doc, { contentSaveStatus: 'waiting', contentSaveError: error });
    // The same content would be refused again, so wait for the next edit.
    if (error === kind.errors.tooLarge) return;
    doc.retry = setTimeout(() => isOpen(doc) && void save(doc), RETRY_MS);
  }

  return { persist, save, showConflict, retryLater };
}
