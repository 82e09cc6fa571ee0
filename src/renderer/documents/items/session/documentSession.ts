/**
 * The document that is open in this window. Edits are persisted on this computer first and then sent to the server; a
 * save names the revision that it is based on, so that nobody's changes are overwritten unasked.
 */

import { createDebouncedRun } from '../../../../shared/async/debouncedRun.ts';
import { pause } from '../../../../shared/async/pause.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { isAccountScopeCurrent } from '../../../bridge/index.ts';
import { noteClosingDocument } from '../../../platform/drafts/draftSenders.ts';
import type { Draft, Drafts } from '../../../platform/drafts/drafts.ts';
import type { createPageEditLeases } from '../pageEditLeases.ts';
import { CLOSED_SESSION, type DocumentKind, type SessionState, type StoredDocument } from './documentKind.ts';
import { createDocumentLease, RENEW_MS } from './documentLease.ts';
import { createDocumentSaving, DRAFT_REFUSED } from './documentSaving.ts';
import {
  hasUnsentChanges,
  type OpenDocument,
  openDocumentOf,
  readDraft,
  removeDraft,
  type SaveOutcome,
  writeDraft,
} from './openDocument.ts';

/** How soon a reader sees what somebody else has saved. */
const WATCH_MS = 4_000;
const SAVE_TIMES = { delayMs: 800, maxWaitMs: 5_000 };
const DRAFT_TIMES = { delayMs: 200, maxWaitMs: 1_000 };
/** How long copies wait for the changes of another window. With a connection, it sends them within two seconds. */
const OTHER_WINDOW_MS = 2_000;
const OTHER_WINDOW_CHECK_MS = 200;
/** An editor that changes its document again and again must not keep the window open. */
const MAX_FLUSH_ROUNDS = 10;

export interface DocumentSessionParts<Content> {
  kind: DocumentKind<Content>;
  leases: ReturnType<typeof createPageEditLeases>;
  drafts: Drafts;
  onState: (state: Partial<SessionState>) => void;
  /** The editor has to show the content of the session instead of its own. */
  onContent: () => void;
}

/** Returns an empty text for drafts of older versions. */
const documentOfDraft = (draft: unknown): string => textOf(recordOf(draft).documentId);

export function createDocumentSession<Content>(parts: DocumentSessionParts<Content>) {
  const { kind, leases, drafts, onState, onContent } = parts;
  type Doc = OpenDocument<Content>;
  interface NewCopy {
    id: string;
    revision: number;
    /** Changes later edits so that they fit the copy. */
    adapt?: (content: Content) => Promise<Content>;
  }
  let open: Doc | null = null;
  /** Documents that are still being saved after the user has left them. */
  const closings = new Map<string, Promise<unknown>>();
  /** The same documents, for users who return to one of them. */
  const left = new Map<string, Doc>();
  /**
   * Closed documents whose draft can't be sent before the user has opened them and decided. A draft with another revision is
   * a new one: the user has decided in another window.
   */
  const undecided = new Map<string, { reason: string; revision: number }>();
  const debouncedSave = createDebouncedRun(saveUnlessConflicting, SAVE_TIMES);
  const debouncedDraft = createDebouncedRun(() => open && void persistTyping(open), DRAFT_TIMES);
  const lease = createDocumentLease({ kind, leases, show });
  const { persist, save, showConflict, retryLater } = createDocumentSaving({
    kind,
    lease,
    show,
    isOpen: (doc) => open === doc,
    saveAfterPause: () => debouncedSave.schedule(),
    chooseDraft,
  });

  function show(doc: Doc, state: Partial<SessionState>): void {
    if (open === doc) onState(state);
  }

  /** After a conflict, only the user's decision, or the end of the other lease, leads to the next save. */
  function saveUnlessConflicting(): void {
    if (open && !open.conflict) void save(open);
  }

  // Reading

  /** Reads the unsent changes of an earlier window. Its editor may have been closed before it had the latest results. */
  async function readChanges(doc: Doc): Promise<void> {
    await readDraft(doc, kind.parseContent);
    if (doc.content !== null && kind.completeContent) doc.content = await kind.completeContent(doc.content);
  }

  /** Returns the owner of the draft that all windows share, or null if there is no draft. */
  async function readOwner(doc: Doc): Promise<string | null> {
    const draft = await drafts.of(doc.id, doc.account).read();
    return draft === null ? null : textOf(recordOf(draft).owner);
  }

  /** Continues with the changes of another window that was closed before it could send them. Returns false if there are none. */
  async function takeOverDraft(doc: Doc): Promise<boolean> {
    const { version } = doc;
    if (doc.ownsDraft || doc.saving) return false;
    const owner = await readOwner(doc);
    if (owner === null || (await drafts.isHeld(owner))) return false;
    // Without a connection, this window could not send them, and the user may return to the other one.
    const stored = await kind.read(doc.id);
    if (!stored.success && !kind.errors.final.includes(stored.error)) return false;
    const other: Doc = openDocumentOf(doc.id, drafts);
    await readChanges(other);
    // If the user has typed in the meantime, this draft would replace the new letters. It can even be an earlier draft of
    // this window, which has sent and removed it since.
    if (!hasUnsentChanges(other) || doc.version !== version) return false;
    const { content, revision, unanswered, title, draft } = other;
    // Otherwise, this draft would stay after its changes were sent, and would look like a conflict again and again.
    Object.assign(doc, { draft, ownsDraft: true });
    doc.title ??= title;
    if (content === null) return true;
    Object.assign(doc, { content, revision, unanswered, isDirty: true });
    if (open === doc) onContent();
    await writeDraft(doc);
    return true;
  }

  /**
   * If there are unsent changes of another window, this window needs a draft of its own. Otherwise, it would replace them, or a
   * crash would lose one of the two versions. `returnSeparateDraft` moves it later.
   */
  async function chooseDraft(doc: Doc): Promise<void> {
    if (doc.ownsDraft) return;
    const { writtenDrafts } = doc;
    const owner = await readOwner(doc);
    // In the meantime, a save may have written a draft, and removed it again. The draft that was read can be that one.
    if (doc.writtenDrafts !== writtenDrafts) return;
    const isTaken = owner !== null && owner !== doc.owner;
    if (isTaken) doc.separateDraft ??= createSeparateDraft(doc);
    doc.draft = (isTaken && doc.separateDraft) || drafts.of(doc.id, doc.account);
  }

  function createSeparateDraft(doc: Doc): Draft {
    const [prefix] = doc.id.split('_', 1);
    const id = `${prefix}_${crypto.randomUUID()}`;
    doc.holds.push(drafts.hold(id));
    return drafts.of(id, doc.account);
  }

  /** Call it when the document is closed, because nothing would send the separate draft later. */
  async function moveToSharedDraft(doc: Doc): Promise<void> {
    const { separateDraft } = doc;
    const isSeparate = doc.ownsDraft && separateDraft !== null && doc.draft === separateDraft;
    // The other window may still have unsent changes.
    if (!isSeparate || !hasUnsentChanges(doc) || (await readOwner(doc)) !== null) return;
    doc.draft = drafts.of(doc.id, doc.account);
    if (await writeDraft(doc)) await separateDraft.remove();
  }

  /**
   * After both windows were closed, their changes are sent one after the other, so that the user can compare the second version
   * with the first. `id` is that of the draft. Returns the id of the document if its draft was moved.
   */
  async function returnSeparateDraft(id: string): Promise<string | null> {
    const separate = drafts.of(id);
    const documentId = documentOfDraft(await separate.read());
    if (!documentId || documentId === id) return null;
    let isMoved = false;
    const move = async () => {
      const [shared, content] = [drafts.of(documentId), await separate.read()];
      if (content === null || (await shared.read()) !== null || !(await shared.write(content))) return;
      await separate.remove();
      isMoved = true;
    };
    await drafts.unlessHeld(id, () => drafts.unlessHeld(documentId, move));
    return isMoved ? documentId : null;
  }

  async function load(doc: Doc, lookingForHolder?: Promise<unknown>): Promise<void> {
    const answer = await kind.read(doc.id);
    // Until then, the document would look editable, and letters typed while somebody else has the lease would be lost.
    await lookingForHolder;
    // If a save is on its way, this answer may already be outdated.
    if (open !== doc || doc.saving) return;
    if (answer.success) {
      doc.isUnreadable = false;
      // Otherwise a save has finished while this answer was on its way.
      if (answer.document.revision >= doc.revision) receive(doc, answer.document);
    } else {
      const isFinal = kind.errors.final.includes(answer.error);
      if (doc.content === null || (isFinal && !hasUnsentChanges(doc))) return showUnreadable(doc, answer.error);
      if (isFinal) showConflict(doc, answer.error);
      else if (hasUnsentChanges(doc)) retryLater(doc, answer.error);
    }
    show(doc, { detailLoading: false, detailError: null, unsentTitle: doc.title });
  }

  function showUnreadable(doc: Doc, detailError: string): void {
    doc.isUnreadable = true;
    show(doc, { detailLoading: false, detailError });
  }

  /** Returns true if the user has to choose between this version of the server and the unsent changes. */
  function isConflicting(doc: Doc, { revision, content }: StoredDocument<Content>): boolean {
    if (!doc.isDirty || revision === doc.revision) return false;
    const fingerprint = kind.fingerprint(content);
    const isSame = doc.content !== null && fingerprint === kind.fingerprint(doc.content);
    return !isSame && !doc.unanswered.has(fingerprint);
  }

  function receive(doc: Doc, stored: StoredDocument<Content>): void {
    const { revision, title, content } = stored;
    doc.storedTitle = title;
    if (isConflicting(doc, stored)) {
      showConflict(doc, kind.errors.conflict);
      return;
    }
    const isNew = revision !== doc.revision;
    if (doc.isDirty) {
      doc.isDirty = doc.content === null || kind.fingerprint(content) !== kind.fingerprint(doc.content);
      if (!hasUnsentChanges(doc)) void removeDraft(doc);
    } else if (isNew) {
      doc.content = content;
      // The user may have opened another document in the meantime. Its editor would lose the text of the open cell.
      if (open === doc) onContent();
    }
    doc.revision = revision;
    doc.mayBeOutdated = false;
    if (hasUnsentChanges(doc)) void save(doc);
  }

  // Saving

  async function persistTyping(doc: Doc): Promise<void> {
    const { version } = doc;
    if (!hasUnsentChanges(doc)) return;
    await persist(doc);
    // "waiting" promises that the changes are on this computer, so it is shown again only now.
    if (doc.retry && !doc.saving && doc.version === version) show(doc, { contentSaveStatus: 'waiting' });
  }

  async function flush(): Promise<SaveOutcome> {
    const doc = open;
    let outcome: SaveOutcome = { success: true };
    for (let round = 0; doc && outcome.success && hasUnsentChanges(doc) && round < MAX_FLUSH_ROUNDS; round += 1) {
      debouncedSave.cancel();
      debouncedDraft.cancel();
      await persist(doc);
      outcome = await save(doc);
    }
    return outcome;
  }

  /** Saving continues in the background. Changes that cannot be sent now are sent later by `sendDraft`. */
  async function closeDocument(): Promise<SaveOutcome> {
    const doc = open;
    if (!doc) return { success: true };
    doc.detachEditor();
    const closing = flush().finally(async () => {
      const hasReturned = () => doc.closing !== closing;
      await moveToSharedDraft(doc);
      if (hasReturned()) return;
      clearTimeout(doc.retry);
      await lease.release(doc);
      if (hasReturned()) return;
      for (const endHold of doc.holds) endHold();
      if (closings.get(doc.id) === closing) closings.delete(doc.id);
      if (left.get(doc.id) === doc) left.delete(doc.id);
    });
    doc.closing = closing;
    closings.set(doc.id, closing);
    noteClosingDocument(closing);
    left.set(doc.id, doc);
    open = null;
    onState(CLOSED_SESSION);
    return closing;
  }

  /**
   * Continues with a document that the user has just left, if its changes are not sent yet. Without a connection, the user
   * would otherwise wait for several seconds until sending them has failed.
   */
  function returnTo(id: string): Doc | null {
    const doc = left.get(id);
    // The content of other kinds is still being completed after the user has left them.
    if (!doc || doc.content === null || !hasUnsentChanges(doc) || kind.completeContent) return null;
    if (!isAccountScopeCurrent(doc.account)) return null;
    left.delete(id);
    if (closings.get(id) === doc.closing) closings.delete(id);
    return Object.assign(doc, { closing: null, conflict: null, isUnreadable: false, hasFinishedEditing: false });
  }

  /**
   * Sends the changes of a document that was closed without a connection. Returns false if the server still lacks some of
   * them, for example because the user has to decide about a conflict.
   */
  async function sendDraft(id: string): Promise<boolean> {
    // Several callers can wait for the same document. Each checks again when it continues, so that only one uses the draft.
    while (closings.has(id)) await closings.get(id);
    const returned = await returnSeparateDraft(id);
    if (returned) return sendDraft(returned);
    const sending = drafts.unlessHeld(id, async () => {
      const doc: Doc = openDocumentOf(id, drafts);
      await readDraft(doc, kind.parseContent);
      if (undecided.get(id)?.revision === doc.revision) return;
      undecided.delete(id);
      doc.ownsDraft = true;
      const sent = await save(doc);
      clearTimeout(doc.retry);
      await lease.release(doc);
      // The lease of the other person or computer will end, but the user has to choose anyway if they have saved changes.
      const stored = doc.conflict === kind.errors.locked ? await kind.read(id) : null;
      if (stored?.success && isConflicting(doc, stored.document)) doc.conflict = kind.errors.conflict;
      const reason = !sent.success && sent.error === kind.errors.tooLarge ? sent.error : doc.conflict;
      // Try again later if somebody else is editing, or if the document is deleted: it can be restored.
      if (reason && ![kind.errors.locked, ...kind.errors.final].includes(reason)) {
        undecided.set(id, { reason, revision: doc.revision });
      }
    });
    closings.set(id, sending);
    await sending.finally(() => closings.delete(id));
    if (open?.id !== id && (await drafts.isHeld(id))) await waitForOtherWindow(id);
    return !(await drafts.of(id).read());
  }

  /** A window sends the changes of its open document itself. Without waiting, a copy would lack the last words. */
  async function waitForOtherWindow(id: string): Promise<void> {
    // They may not even be in the draft yet.
    await pause(DRAFT_TIMES.maxWaitMs);
    for (let ms = 0; ms < OTHER_WINDOW_MS && (await drafts.of(id).read()); ms += OTHER_WINDOW_CHECK_MS)
      await pause(OTHER_WINDOW_CHECK_MS);
  }

  async function waitForClosing(id: string): Promise<void> {
    while (closings.has(id)) await closings.get(id);
  }

  /**
   * Reads the changes of a closed document, so that they can be saved elsewhere. Returns null if only its title changed, or if
   * the document is open in a window, which still saves the changes itself.
   */
  async function readUnsent(id: string) {
    await waitForClosing(id);
    if (await drafts.isHeld(id)) return null;
    const doc: Doc = openDocumentOf(id, drafts);
    const documentId = documentOfDraft(await doc.draft.read());
    // Opening the document will offer these changes.
    if (documentId && documentId !== id && (await kind.read(documentId)).success) return null;
    await readChanges(doc);
    const { title, storedTitle, content, draft } = doc;
    const remove = async () => {
      // A save that the server refuses writes the draft again. It would be sent if the user regains access.
      await waitForClosing(id);
      await draft.remove();
    };
    return content === null ? null : { title: title ?? storedTitle, content, remove };
  }

  async function discardChanges(doc: Doc): Promise<void> {
    doc.conflict = null;
    doc.isDirty = false;
    doc.title = null;
    await removeDraft(doc);
    show(doc, { contentSaveStatus: 'idle', contentSaveError: null, isUnkept: false, unsentTitle: null });
  }

  /** Adds the edits that the user has made since the copy was created. They are sent when the copy is opened. */
  async function updateCopy(doc: Doc, { id, revision, adapt }: NewCopy, copiedVersion: number): Promise<void> {
    const copy: Doc = openDocumentOf(id, drafts);
    Object.assign(copy, { revision, isDirty: true });
    for (let version = copiedVersion; version !== doc.version; ) {
      version = doc.version;
      const { content } = doc;
      copy.content = content && adapt ? await adapt(content) : content;
      await writeDraft(copy);
    }
  }

  async function keepSide(doc: Doc, side: 'mine' | 'theirs', beforeDiscard = async () => {}): Promise<void> {
    const answer = await kind.read(doc.id);
    if (!answer.success) {
      if (side === 'mine' || !kind.errors.final.includes(answer.error)) throw codedError(answer.error);
      // The document was deleted, so there is no other version to take over.
      await beforeDiscard();
      await discardChanges(doc);
      // If the document is restored, its content must replace the discarded one.
      doc.revision = -1;
      showUnreadable(doc, answer.error);
      return;
    }
    doc.conflict = null;
    doc.unanswered.clear();
    if (side === 'mine') {
      if (doc.isDirty) doc.revision = answer.document.revision;
      // Only the title is unsent. With the new revision but the old content, the next edit would overwrite the others.
      else receive(doc, answer.document);
      await save(doc);
      return;
    }
    await beforeDiscard();
    await discardChanges(doc);
    doc.revision = -1;
    receive(doc, answer.document);
  }

  // Watching

  async function checkForChanges(doc: Doc): Promise<void> {
    const hasTakenOver = !hasUnsentChanges(doc) && (await takeOverDraft(doc));
    if (hasTakenOver || doc.isUnreadable) return load(doc);
    if (doc.holdsLease) {
      const isRenewed = await lease.renew(doc);
      const isToLoad = !isRenewed || (doc.mayBeOutdated && !hasUnsentChanges(doc));
      if (isToLoad && open === doc) await load(doc);
      return;
    }
    if (doc.saving || doc.takingLease) return;
    const isLocked = await lease.lookForHolder(doc, () => loadNewer(doc));
    if (open !== doc || isLocked === null) return;
    if (hasUnsentChanges(doc)) {
      // The document may have been restored. Don't retry other refusals: the user has to choose, or may not edit.
      const isWaiting = doc.conflict === kind.errors.locked || doc.conflict === kind.errors.notFound;
      if (!isLocked && isWaiting) void save(doc);
    } else if (isLocked === 'deleted') await load(doc);
    else if (isLocked) await loadNewer(doc);
  }

  async function loadNewer(doc: Doc): Promise<void> {
    if (open !== doc || hasUnsentChanges(doc)) return;
    if ((await kind.hasNewerRevision(doc.id, doc.revision)) && open === doc) await load(doc);
  }

  let checkedAt = 0;
  function checkRegularly(): void {
    const doc = open;
    // If the clock was set back, the time of the last check is in the future, and the lease would expire.
    const sinceCheck = Math.abs(Date.now() - checkedAt);
    const isInCharge = doc?.holdsLease === true && !doc.mayBeOutdated;
    const isOpening = doc?.content === null && !doc.isUnreadable;
    if (!doc || isOpening || sinceCheck < (isInCharge ? RENEW_MS : WATCH_MS)) return;
    const isUnseen = globalThis.document?.hidden === true;
    if (isUnseen && !doc.holdsLease) return;
    checkedAt = Date.now();
    void checkForChanges(doc);
  }

  function edited(doc: Doc): void {
    doc.version += 1;
    doc.changedAt = Date.now();
    debouncedDraft.schedule();
    if (doc.conflict) return;
    show(doc, { contentSaveStatus: 'saving' });
    debouncedSave.schedule();
    if (!doc.holdsLease && !doc.retry) void takeLeaseAtOnce(doc);
  }

  /** Others should see at once that somebody is editing, and this user that somebody else has started first. */
  async function takeLeaseAtOnce(doc: Doc): Promise<void> {
    const refusal = await lease.take(doc);
    // The save asks the user what should happen to the changes.
    if (refusal === kind.errors.locked && open === doc) saveUnlessConflicting();
  }

  /** Returns the server's answer to the release of the lease, or undefined if this window does not have it. */
  async function endEditing(): Promise<unknown> {
    if (!open) return undefined;
    open.hasFinishedEditing = true;
    return lease.release(open);
  }

  return {
    flush,
    content: () => open?.content ?? null,

    async openDocument(id: string): Promise<void> {
      void closeDocument();
      undecided.delete(id);
      const returned = returnTo(id);
      if (returned) {
        open = returned;
        onState({
          ...CLOSED_SESSION,
          contentSaveStatus: returned.saving ? 'saving' : 'idle',
          unsentTitle: returned.title,
          editLeaseStatus: returned.holdsLease ? 'editing' : 'idle',
        });
        await Promise.all([load(returned), lease.lookForHolder(returned)]);
        return;
      }
      const doc: Doc = openDocumentOf(id, drafts);
      doc.owner = crypto.randomUUID();
      // Other windows find out by the second lock whether the owner of the draft still has the document open.
      doc.holds = [drafts.hold(id), drafts.hold(doc.owner)];
      open = doc;
      onState({ ...CLOSED_SESSION, detailLoading: true });
      await closings.get(id);
      const owner = await readOwner(doc);
      // If another window has the draft, it sends the changes itself. As our own, they would become a conflict, or we would
      // mistake what it has saved for our own version and overwrite it.
      if (owner !== null && !(await drafts.isHeld(owner))) await readChanges(doc);
      if (hasUnsentChanges(doc)) await writeDraft(doc);
      // Without a connection, `load` fails only after several retries. The user can already continue with the draft.
      if (doc.isDirty) show(doc, { detailLoading: false, unsentTitle: doc.title });
      if (open === doc) await load(doc, lease.lookForHolder(doc));
    },

    closeDocument,
    sendDraft,
    readUnsent,
    /** Returns whether `sendDraft` found a newer version on the server, so that the user has to choose one. */
    hasDraftConflict: (id: string): boolean => undecided.get(id)?.reason === kind.errors.conflict,

    /** Checks for changes of other users and renews the lease, until the returned function is called. */
    watch(): () => void {
      const timer = setInterval(checkRegularly, 1_000);
      return () => clearInterval(timer);
    },

    change(content: Content): void {
      if (!open) return;
      open.content = content;
      open.isDirty = true;
      edited(open);
    },

    /** For large documents: `read` is called when the content is saved, not for every edit. */
    changeLater(read: () => Content): void {
      if (!open) return;
      open.readContentWith(read);
      open.isDirty = true;
      edited(open);
    },

    changeTitle(title: string): void {
      if (!open) return;
      open.title = title;
      show(open, { unsentTitle: title });
      edited(open);
    },

    /** Takes the lease without an edit, after the user has finished editing before. */
    async edit(): Promise<void> {
      const doc = open;
      if (!doc) return;
      // Typing into a cell only becomes a change when it ends. Until then, the lease must not expire.
      doc.changedAt = Date.now();
      doc.hasFinishedEditing = false;
      // With the lease, this window has the newest version. Sheets call this for every cell that the user edits.
      if (doc.holdsLease) {
        show(doc, { editLeaseStatus: 'editing' });
        return;
      }
      // The user has to decide about a conflict first. Until then, others may edit.
      if (doc.conflict) await lease.lookForHolder(doc);
      else if ((await lease.take(doc)) === null && !hasUnsentChanges(doc)) await load(doc);
    },

    endEditing,

    /** Sends the edits and releases the lease, so that others can edit the document. If sending fails, this happens later. */
    async finishEditing(end = endEditing): Promise<void> {
      const doc = open;
      const sent = await flush();
      // The user may have opened another document in the meantime.
      if (!doc || open !== doc) return;
      if (sent.success) await end();
      else {
        doc.hasFinishedEditing = true;
        if (!doc.isLocked) show(doc, { editLeaseStatus: 'view-only' });
      }
    },

    /** For a closing window. It releases the lease, so that colleagues don't have to wait until it expires. */
    async prepareForClose(): Promise<void> {
      const doc = open;
      const sent = await flush();
      if (!sent.success && sent.error === DRAFT_REFUSED) throw codedError('close_save_pending');
      if (doc) await lease.release(doc);
    },

    /** For a window that is about to reload. */
    async persistDraft(): Promise<void> {
      if (open && hasUnsentChanges(open)) await persist(open);
    },

    /**
     * Ends a conflict. "mine" overwrites what the server has, "theirs" discards the changes of this computer. "copy" does
     * too, but saves them with `createCopy` before, and returns the new document. `finishTyping` reports what the user is
     * still typing, so that the copy contains it.
     */
    async resolveConflict<Copy extends NewCopy = never>(
      choice: 'mine' | 'theirs' | 'copy',
      createCopy?: (content: Content) => Promise<Copy>,
      finishTyping?: () => Promise<void>,
    ): Promise<Copy | null> {
      const doc = open;
      if (!doc) return null;
      const { content, version } = doc;
      const copy = choice === 'copy' && content !== null && createCopy ? await createCopy(content) : null;
      // The user may have opened another document in the meantime. The next opening of this one asks again.
      if (open !== doc) return copy;
      await keepSide(doc, choice === 'mine' ? 'mine' : 'theirs', async () => {
        if (!copy) return;
        await finishTyping?.();
        await updateCopy(doc, copy, version);
      });
      return copy;
    },
  };
}
