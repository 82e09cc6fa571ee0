/**
 * The document that is open in this window. Edits are persisted on this computer first and then sent to the server; a
 * save names the revision that it is based on, so that nobody's changes are overwritten unasked.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isAccountScopeCurrent } from '../../../bridge/index.ts';
import type { Drafts } from '../../../platform/drafts/drafts.ts';
import { createGatheredRun } from '../../../project/saving/gatheredRun.ts';
import type { createPageEditLeases } from '../pageEditLeases.ts';
import { CLOSED_SESSION, type DocumentKind, type SessionState, type StoredDocument } from './documentKind.ts';
import { createDocumentLease, RENEW_MS } from './documentLease.ts';
import {
  hasUnsentChanges,
  type OpenDocument,
  openDocumentOf,
  readDraft,
  type SaveOutcome,
  writeDraft,
} from './openDocument.ts';

/** How soon a reader sees what somebody else has saved. */
const WATCH_MS = 4_000;
const RETRY_MS = 8_000;
/** The server may refuse a save that should succeed; it is then sent again later instead of at once. */
const MAX_REFUSALS = 4;
const SAVE_TIMES = { delayMs: 800, longestMs: 5_000 };
const DRAFT_TIMES = { delayMs: 200, longestMs: 1_000 };

/** The last changes are neither on the server nor in the storage of this computer. */
export const DRAFT_REFUSED = 'document_draft_refused';

export interface DocumentSessionParts<Content> {
  kind: DocumentKind<Content>;
  leases: ReturnType<typeof createPageEditLeases>;
  drafts: Drafts;
  onState: (state: Partial<SessionState>) => void;
  /** The editor has to show the content of the session instead of its own. */
  onContent: () => void;
}

export function createDocumentSession<Content>(parts: DocumentSessionParts<Content>) {
  const { kind, leases, drafts, onState, onContent } = parts;
  type Doc = OpenDocument<Content>;
  let open: Doc | null = null;
  /** Documents that are still being saved after the user has left them. */
  const closings = new Map<string, Promise<unknown>>();
  const gatheredSave = createGatheredRun(() => open && void save(open), SAVE_TIMES);
  const gatheredDraft = createGatheredRun(() => open && void persistTyping(open), DRAFT_TIMES);
  const lease = createDocumentLease({ kind, leases, show });

  function show(doc: Doc, state: Partial<SessionState>): void {
    if (open === doc) onState(state);
  }

  // Reading

  async function load(doc: Doc): Promise<void> {
    const answer = await kind.read(doc.id);
    // If a save is on its way, this answer may already be outdated.
    if (open !== doc || doc.saving) return;
    if (answer.success) receive(doc, answer.document);
    else {
      const isFinal = kind.errors.final.includes(answer.error);
      if (doc.content === null || (isFinal && !hasUnsentChanges(doc)))
        return show(doc, { detailLoading: false, detailError: answer.error });
      if (isFinal) showConflict(doc, answer.error);
      else if (hasUnsentChanges(doc)) retryLater(doc, answer.error);
    }
    show(doc, { detailLoading: false, detailError: null, unsentTitle: doc.title });
  }

  function receive(doc: Doc, { revision, content }: StoredDocument<Content>): void {
    const isNew = revision !== doc.revision;
    if (doc.isDirty) {
      const fingerprint = kind.fingerprint(content);
      doc.isDirty = doc.content === null || fingerprint !== kind.fingerprint(doc.content);
      if (doc.isDirty && isNew && !doc.unanswered.has(fingerprint)) {
        showConflict(doc, kind.errors.conflict);
        return;
      }
      if (!hasUnsentChanges(doc)) void doc.draft.remove();
    } else if (isNew) {
      doc.content = content;
      onContent();
    }
    doc.revision = revision;
    if (hasUnsentChanges(doc)) void save(doc);
  }

  // Saving

  async function persist(doc: Doc): Promise<void> {
    doc.isDraftRefused = !(await writeDraft(doc));
    if (doc.conflict || doc.retry) show(doc, { isUnkept: doc.isDraftRefused });
  }

  async function persistTyping(doc: Doc): Promise<void> {
    const { version } = doc;
    if (!hasUnsentChanges(doc)) return;
    await persist(doc);
    // "waiting" promises that the changes are on this computer, so it is shown again only now.
    if (doc.retry && !doc.saving && doc.version === version) show(doc, { contentSaveStatus: 'waiting' });
  }

  function save(doc: Doc): Promise<SaveOutcome> {
    clearTimeout(doc.retry);
    doc.retry = undefined;
    doc.saving ??= saveAll(doc).finally(() => {
      doc.saving = null;
    });
    return doc.saving;
  }

  async function saveAll(doc: Doc): Promise<SaveOutcome> {
    let refusals = 0;
    while (hasUnsentChanges(doc)) {
      if (!isAccountScopeCurrent(doc.account)) return { success: false, error: 'account_changed' };
      show(doc, { contentSaveStatus: 'saving', contentSaveError: null, saving: true });
      const refusal = (await lease.take(doc)) ?? (await sendTitle(doc)) ?? (await sendContent(doc));
      refusals = refusal === null ? 0 : refusals + 1;
      if (refusal === null || (refusals < MAX_REFUSALS && (await canSendAgain(doc, refusal)))) {
        // Removed before "saved" is shown: the draft of an older revision would look like a conflict after a kill.
        if (!hasUnsentChanges(doc)) await doc.draft.remove();
        continue;
      }
      if (refusals === MAX_REFUSALS) retryLater(doc, refusal);
      await persist(doc);
      show(doc, { saving: false, isUnkept: doc.isDraftRefused });
      return { success: false, error: doc.isDraftRefused ? DRAFT_REFUSED : refusal };
    }
    doc.conflict = null;
    show(doc, { contentSaveStatus: 'saved', contentSaveError: null, saving: false, isUnkept: false });
    return { success: true };
  }

  async function sendTitle(doc: Doc): Promise<string | null> {
    const { title } = doc;
    if (title === null) return null;
    const answer = await kind.rename(doc.id, title);
    if (!answer.success) return answer.error;
    if (doc.title === title) doc.title = null;
    show(doc, { unsentTitle: doc.title });
    return null;
  }

  async function sendContent(doc: Doc): Promise<string | null> {
    const { content, version, revision } = doc;
    if (!doc.isDirty || content === null) return null;
    doc.unanswered.add(kind.fingerprint(content));
    // If the program is killed before the answer arrives, only the draft tells that the new revision is our own.
    await persist(doc);
    const answer = await kind.save(doc.id, content, revision);
    doc.revision = answer.revision ?? revision;
    if (!answer.success) return answer.error;
    doc.unanswered.clear();
    if (doc.version === version) doc.isDirty = false;
    return null;
  }

  async function canSendAgain(doc: Doc, refusal: string): Promise<boolean> {
    const { errors } = kind;
    if (refusal === errors.leaseLost) {
      // After a sleep or a long time offline. Whoever edited meanwhile has the lease, or has saved another revision.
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

  /** A lease of the same account, for example of a program that was killed, ends by itself: nothing has to be decided. */
  function showConflict(doc: Doc, error: string): void {
    doc.conflict = error;
    const isWaiting = error === kind.errors.locked && doc.isLockedByOwnAccount;
    show(doc, { contentSaveStatus: isWaiting ? 'waiting' : 'conflict', contentSaveError: error });
  }

  function retryLater(doc: Doc, error: string): void {
    show(doc, { contentSaveStatus: 'waiting', contentSaveError: error });
    doc.retry = setTimeout(() => open === doc && void save(doc), RETRY_MS);
  }

  async function flush(): Promise<SaveOutcome> {
    gatheredSave.cancel();
    gatheredDraft.cancel();
    if (!open || !hasUnsentChanges(open)) return (await open?.saving) ?? { success: true };
    const doc = open;
    await persist(doc);
    return save(doc);
  }

  /** Saving continues after this. What cannot be sent is sent when the document is opened again. */
  async function closeDocument(): Promise<SaveOutcome> {
    const doc = open;
    if (!doc) return { success: true };
    const closing = flush().finally(async () => {
      clearTimeout(doc.retry);
      await lease.release(doc);
      if (closings.get(doc.id) === closing) closings.delete(doc.id);
    });
    closings.set(doc.id, closing);
    open = null;
    onState(CLOSED_SESSION);
    return closing;
  }

  // Watching

  async function look(doc: Doc): Promise<void> {
    if (doc.holdsLease) {
      if (!(await lease.renew(doc)) && open === doc) await load(doc);
      return;
    }
    if (doc.saving || doc.takingLease) return;
    const isLocked = await lease.lookForHolder(doc);
    if (open !== doc || isLocked === null) return;
    if (hasUnsentChanges(doc)) {
      if (!isLocked && doc.conflict === kind.errors.locked) void save(doc);
    } else if (await kind.hasNewerRevision(doc.id, doc.revision)) await load(doc);
  }

  let lookedAt = 0;
  function lookRegularly(): void {
    const doc = open;
    if (!doc || doc.content === null || Date.now() - lookedAt < (doc.holdsLease ? RENEW_MS : WATCH_MS)) return;
    lookedAt = Date.now();
    void look(doc);
  }

  function edited(doc: Doc): void {
    doc.version += 1;
    doc.changedAt = Date.now();
    gatheredDraft.ask();
    if (doc.conflict) return;
    show(doc, { contentSaveStatus: 'saving' });
    gatheredSave.ask();
    // Others should see at once that somebody is editing. The save reports why the lease could not be taken.
    if (!doc.holdsLease && !doc.retry) void lease.take(doc);
  }

  return {
    flush,
    content: () => open?.content ?? null,

    async openDocument(id: string): Promise<void> {
      void closeDocument();
      const doc: Doc = openDocumentOf(id, drafts);
      open = doc;
      onState({ ...CLOSED_SESSION, detailLoading: true });
      await closings.get(id);
      await readDraft(doc, kind.parseContent);
      if (open === doc) await Promise.all([load(doc), lease.lookForHolder(doc)]);
    },

    closeDocument,

    /** Looks for news of other people and renews the lease, until the returned function is called. */
    watch(): () => void {
      const timer = setInterval(lookRegularly, 1_000);
      return () => clearInterval(timer);
    },

    change(content: Content): void {
      if (!open) return;
      open.content = content;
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
      if (doc && (await lease.take(doc)) === null && !hasUnsentChanges(doc)) await load(doc);
    },

    /** Returns the server's answer to the release of the lease; nothing if this window does not have it. */
    async endEditing(): Promise<unknown> {
      if (!open) return undefined;
      open.hasFinishedEditing = true;
      return lease.release(open);
    },

    /** For a window that closes: a colleague should not have to wait until the lease expires. */
    async prepareForClose(): Promise<void> {
      const doc = open;
      const sent = await flush();
      if (!sent.success && sent.error === DRAFT_REFUSED) throw codedError('close_save_pending');
      if (doc) await lease.release(doc);
    },

    /** For a window that loads its page anew. */
    async persistDraft(): Promise<void> {
      if (open && hasUnsentChanges(open)) await persist(open);
    },

    /** Ends a conflict. "mine" overwrites what the server has, "theirs" discards the changes of this computer. */
    async resolveConflict(choice: 'mine' | 'theirs'): Promise<void> {
      const doc = open;
      if (!doc) return;
      const answer = await kind.read(doc.id);
      if (!answer.success) throw codedError(answer.error);
      doc.conflict = null;
      doc.unanswered.clear();
      if (choice === 'mine') {
        doc.revision = answer.document.revision;
        await save(doc);
        return;
      }
      doc.isDirty = false;
      doc.title = null;
      doc.revision = -1;
      await doc.draft.remove();
      receive(doc, answer.document);
      show(doc, { contentSaveStatus: 'idle', contentSaveError: null, isUnkept: false, unsentTitle: null });
    },
  };
}
