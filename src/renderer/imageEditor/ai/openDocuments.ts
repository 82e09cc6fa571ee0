/** The documents that are open in this window, by id. Results of AI runs wait here until their document is opened. */
import { createStore } from 'zustand/vanilla';
import type { EditorDocument } from '../document/editorDocument.ts';

export interface OpenDocument {
  document: EditorDocument;
  /** Resolves with true when all changes so far are saved on this computer. */
  keep: () => Promise<boolean>;
  /** Also saves a document without changes, unless the server has it. */
  keepUnedited: () => Promise<boolean>;
}

export const openDocuments = createStore<ReadonlyMap<string, OpenDocument>>(() => new Map());

/** Registers an open document. Returns the function that removes it. */
export function registerDocument(docId: string, opened: OpenDocument): () => void {
  openDocuments.setState((documents) => new Map(documents).set(docId, opened), true);
  return () =>
    openDocuments.setState((documents) => {
      const left = new Map(documents);
      if (left.get(docId) === opened) left.delete(docId);
      return left;
    }, true);
}

/** Resolves when the document is open. Its id can change while this waits, because a pasted card gets a new document. */
export function openedDocument(currentId: () => string): Promise<OpenDocument> {
  const { promise, resolve } = Promise.withResolvers<OpenDocument>();
  const look = () => {
    const opened = openDocuments.getState().get(currentId());
    if (opened) resolve(opened);
  };
  const stop = openDocuments.subscribe(look);
  look();
  return promise.finally(stop);
}
