/** Sends the drafts of closed documents. `documents` registers its kinds, because the project can't import the editors. */
import { pause } from '../../../shared/async/pause.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type DraftKey, listDrafts } from './draftDatabase.ts';

export interface DraftSender {
  /** Returns false if the server still lacks changes of the document. */
  sendDraft(documentId: string): Promise<boolean>;
  /** Returns whether the last `sendDraft` found a newer version on the server, so that the user has to choose one. */
  hasDraftConflict(documentId: string): boolean;
  /** Returns null if the document no longer exists. Throws if the server can't be reached. */
  readProjectId(documentId: string): Promise<ProjectId | null>;
  /** Returns null if there is nothing that could be saved elsewhere. */
  readDraft(documentId: string): Promise<LostDraft | null>;
}

/** The changes of a document that was deleted, or that the account can't open any more. */
export interface LostDraft {
  title: string;
  /** Creates a new document with the changes. */
  copyTo(boardId: ProjectId): Promise<{ id: string }>;
  remove(): Promise<void>;
}

/** Loads the editor only if there is something to send. */
export type DraftSenders = Readonly<Record<string, () => Promise<DraftSender>>>;

let senders: DraftSenders = {};
let untilComplete: (documentId: string) => Promise<unknown> = async () => {};

/** `waitForUploads` resolves when nothing is being uploaded for the document any more. */
export function registerDraftSenders(kinds: DraftSenders, waitForUploads = untilComplete): void {
  senders = kinds;
  untilComplete = waitForUploads;
}

/** Longer than it takes to write a draft on a busy computer. */
const CLOSING_TIMEOUT_MS = 2_000;
const closing = new Set<Promise<unknown>>();

/** Call it when the user leaves a document. Its last letters may not be in a draft yet. */
export function noteClosingDocument(saved: Promise<unknown>): void {
  const done = saved.catch(() => {}).then(() => void closing.delete(done));
  closing.add(done);
}

/** Without those that are never sent, for example the settings of the AI tools. */
async function listSendableDrafts(userId: string): Promise<DraftKey[]> {
  if (closing.size > 0) await Promise.race([Promise.all(closing), pause(CLOSING_TIMEOUT_MS)]);
  return (await listDrafts(userId)).filter(([, kind]) => Object.hasOwn(senders, kind));
}

export interface UnsentDraft {
  kind: string;
  documentId: string;
  hasConflict: boolean;
  /** The project is not known on this computer. Call this only if needed, because it loads the whole document. */
  readProjectId: () => Promise<ProjectId | null>;
  readTitle: () => Promise<string>;
}

export async function hasUnsentDrafts(userId: string): Promise<boolean> {
  return (await listSendableDrafts(userId)).length > 0;
}

/** Returns an empty list if the server can't be reached. */
export async function listLostDrafts(userId: string): Promise<(LostDraft & { documentId: string })[]> {
  const lost = (await listSendableDrafts(userId)).map(async ([, kind, documentId]) => {
    const sender = await senders[kind]?.();
    if (!sender || (await sender.readProjectId(documentId).catch(() => 'unknown')) !== null) return [];
    const draft = await sender.readDraft(documentId);
    return draft ? [{ ...draft, documentId }] : [];
  });
  return (await Promise.all(lost)).flat();
}

/** Longer than many large photos take. Slides that can't be saved because the disk is full would never be complete. */
const UPLOAD_TIMEOUT_MS = 60_000;

/**
 * Returns the documents that could not be sent. Call it before the server copies documents. `documentIds` are the
 * documents to send. Without them, all drafts of the account are sent. Throws an error with a code if photos are still
 * being added to one of the documents after a minute.
 */
export async function sendDrafts(userId: string, documentIds?: readonly string[]): Promise<UnsentDraft[]> {
  const unsent: UnsentDraft[] = [];
  if (!Object.keys(senders).length) return unsent;
  // The copy of a page would lack photos that are still uploading. If its card was cut, they would be lost.
  const completed = Promise.all((documentIds ?? []).map(untilComplete)).then(() => true);
  const isComplete = await Promise.race([completed, pause(UPLOAD_TIMEOUT_MS).then(() => false)]);
  if (!isComplete) throw codedError('item_copy_uploading');
  for (const [, kind, documentId] of await listSendableDrafts(userId)) {
    if (documentIds && !documentIds.includes(documentId)) continue;
    const sender = await senders[kind]?.();
    if (!sender || (await sender.sendDraft(documentId))) continue;
    unsent.push({
      kind,
      documentId,
      hasConflict: sender.hasDraftConflict(documentId),
      readProjectId: () => sender.readProjectId(documentId),
      readTitle: async () => (await sender.readDraft(documentId))?.title ?? '',
    });
  }
  return unsent;
}
