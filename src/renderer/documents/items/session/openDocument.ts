import { listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { type AccountScope, captureAccountScope } from '../../../bridge/index.ts';
import type { Draft, Drafts } from '../../../platform/drafts/drafts.ts';

/** A document that is open in this window, with everything that the server does not have yet. */
export interface OpenDocument<Content> {
  readonly id: string;
  /** Nothing is sent for another account. */
  readonly account: AccountScope;
  draft: Draft;
  /** The draft for changes of this window while another one has unsent changes of the same document, too. */
  separateDraft: Draft | null;
  /** The server's revision that the content is based on; -1 until the document was read. */
  revision: number;
  content: Content | null;
  /** True while the screen shows an error instead of the document. It may be restored, or the connection may return. */
  isUnreadable: boolean;
  /** The content is read from the editor when it is needed, because copying a large document takes time. */
  readContentWith(reader: () => Content): void;
  /** Reads the content now. Call it before the editor is disposed, because the reader fails afterwards. */
  detachEditor(): void;
  /** Counts the edits, so that a save knows whether it has sent the last one. */
  version: number;
  isDirty: boolean;
  /** A title that the server does not have yet. */
  title: string | null;
  /** The server's last known title. The draft keeps it for changes of a document that can't be read any more. */
  storedTitle: string;
  /** Fingerprints of contents that were sent without an answer: the server may have any of them. */
  unanswered: Set<string>;
  /** Why saving has to wait for a decision of the user, or for the lease of somebody else. */
  conflict: string | null;
  isDraftRefused: boolean;
  /** Stored with the draft, so that other windows know whose changes it contains. Empty if the document is not open. */
  owner: string;
  /** If this is false and there is a draft on this computer, another window has written it. */
  ownsDraft: boolean;
  /** Counts the drafts that this window has written, so that it doesn't mistake one for the draft of another window. */
  writtenDrafts: number;
  changedAt: number;
  saving: Promise<SaveOutcome> | null;
  retry: ReturnType<typeof setTimeout> | undefined;
  holdsLease: boolean;
  /**
   * True after the lease was taken, until the content is known to be the newest: somebody may have saved just before, and
   * with the lease this window no longer looks for changes.
   */
  mayBeOutdated: boolean;
  takingLease: Promise<string | null> | null;
  isLocked: boolean;
  isLockedByOwnAccount: boolean;
  /** Changes that arrive later, such as new results of formulas, are still saved, and then the lease is released again. */
  hasFinishedEditing: boolean;
  /** Sends the last changes after the user has left the document. Null while it is open. */
  closing: Promise<unknown> | null;
  /** Call all of these when the document is closed, so that other windows can send its draft. */
  holds: (() => void)[];
}

export type SaveOutcome = { success: true } | { success: false; error: string };

export function openDocumentOf<Content>(id: string, drafts: Drafts): OpenDocument<Content> {
  const account = captureAccountScope();
  let content: Content | null = null;
  let read: (() => Content) | null = null;
  function readLatest(): Content | null {
    if (read) [content, read] = [read(), null];
    return content;
  }
  return {
    get content() {
      return readLatest();
    },
    set content(next) {
      content = next;
      read = null;
    },
    readContentWith(reader) {
      read = reader;
    },
    detachEditor: () => void readLatest(),
    id,
    account,
    draft: drafts.of(id, account),
    separateDraft: null,
    revision: -1,
    isUnreadable: false,
    version: 0,
    isDirty: false,
    title: null,
    storedTitle: '',
    unanswered: new Set(),
    conflict: null,
    isDraftRefused: false,
    owner: '',
    ownsDraft: false,
    writtenDrafts: 0,
    changedAt: Date.now(),
    saving: null,
    retry: undefined,
    holdsLease: false,
    mayBeOutdated: false,
    takingLease: null,
    isLocked: false,
    isLockedByOwnAccount: false,
    hasFinishedEditing: false,
    closing: null,
    holds: [],
  };
}

export function hasUnsentChanges({ isDirty, title }: OpenDocument<unknown>): boolean {
  return isDirty || title !== null;
}

/** Returns false if the storage of this computer is full or broken. */
export function writeDraft(doc: OpenDocument<unknown>): Promise<boolean> {
  doc.ownsDraft = true;
  doc.writtenDrafts += 1;
  return doc.draft.write({
    revision: doc.revision,
    content: doc.isDirty ? doc.content : null,
    title: doc.title,
    storedTitle: doc.storedTitle,
    unanswered: [...doc.unanswered],
    owner: doc.owner,
    documentId: doc.id,
  });
}

/** Call it once the server has the changes. */
export function removeDraft(doc: OpenDocument<unknown>): Promise<void> {
  doc.ownsDraft = false;
  return doc.draft.remove();
}

/** Continues with the changes that an earlier window could not send. */
export async function readDraft<Content>(
  doc: OpenDocument<Content>,
  parseContent: (value: unknown) => Content | null,
): Promise<void> {
  const { revision, content, title, storedTitle, unanswered } = recordOf(await doc.draft.read());
  doc.title = typeof title === 'string' ? title : null;
  doc.storedTitle = textOf(storedTitle);
  doc.unanswered = new Set(listOf(unanswered).map(String));
  doc.content = parseContent(content);
  if (doc.content === null) return;
  doc.revision = Number(revision) || 0;
  doc.isDirty = true;
}
