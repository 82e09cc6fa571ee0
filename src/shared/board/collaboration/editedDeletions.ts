/**
 * Keeps texts that one person has deleted while another one was writing in them without a connection. Otherwise, the deletion
 * would also remove words that nobody has chosen to delete, and only the person who deleted the text could undo it.
 */
import * as Y from 'yjs';
import { removeNodes } from '../editing/commands.ts';
import { type BoardStep, describeStep, revertStep } from '../editing/steps.ts';
import type { BoardContent } from '../model.ts';
import type { CollaborationBinding } from './collaborationBinding.ts';
import { findDeletedTexts, mergeRowEdits, type RowEdits } from './collaborationCommits.ts';
import { itemOf } from './concurrentTexts.ts';
import { documentTypes } from './documentLayout.ts';
import { readBoardDocument } from './documentReading.ts';
import { TEXT_FIELDS } from './mergeFields.ts';

/**
 * Returns the deletions of texts that have newer words on the server, or null. Call it before the server's state is merged.
 * `stored` is the server's content that this window knows.
 */
export function findEditedDeletions(
  { doc, snapshot }: CollaborationBinding,
  stored: BoardContent,
  serverState: Uint8Array,
): BoardStep | null {
  const ownIds = new Set(snapshot.nodes.map(({ id }) => id));
  const deletedIds = stored.nodes.flatMap(({ id }) => (ownIds.has(id) ? [] : id));
  if (!deletedIds.length) return null;
  const server = new Y.Doc();
  try {
    Y.applyUpdate(server, serverState);
    const types = documentTypes(server);
    const known = Y.decodeStateVector(Y.encodeStateVector(doc));
    const isEdited = (id: string) =>
      TEXT_FIELDS.some((field) => {
        const last = itemOf(types, id, field)?.lastId;
        return last !== undefined && last.clock >= (known.get(last.client) ?? 0);
      });
    const editedIds = deletedIds.filter(isEdited);
    if (!editedIds.length) return null;
    const content = readBoardDocument(types);
    return describeStep(content, removeNodes(content, editedIds));
  } finally {
    server.destroy();
  }
}

/** Merges unsynced edits. If others have deleted a text that these edits have changed, it is restored. */
export function mergeUnsyncedEdits(binding: CollaborationBinding, edits: RowEdits): void {
  mergeRowEdits(binding, edits);
  restoreWrittenTexts(binding, edits);
}

/**
 * Restores texts that others have deleted while this window was writing in them without a connection. Call it after the
 * unsynced edits were merged with the server's state.
 */
export function restoreWrittenTexts(binding: CollaborationBinding, edits: RowEdits): void {
  const { snapshot: base } = binding;
  const mine = withWrittenTexts(base, edits);
  if (mine === base) return;
  mergeRowEdits(binding, { base, mine });
  const known = new Set(base.nodes.map(({ id }) => id));
  const restored = binding.snapshot.nodes.filter(({ id }) => !known.has(id));
  binding.texts.noteRestored(binding.types, restored, edits.base?.nodes ?? []);
}

/** Does the same for the content of a board that is no longer shared. Returns `merged` if there is nothing to restore. */
export function withWrittenTexts(merged: BoardContent, { base, mine }: RowEdits): BoardContent {
  // Here, others have deleted the texts, and this window has edited them.
  const deletedIds = base ? findDeletedTexts(mine, { base, mine: merged }) : [];
  return deletedIds.length ? revertStep(merged, describeStep(mine, removeNodes(mine, deletedIds))).content : merged;
}

/** Call it after the server's state was merged. */
export function restoreEditedTexts(binding: CollaborationBinding, deletions: BoardStep): void {
  const { snapshot: base } = binding;
  mergeRowEdits(binding, { base, mine: revertStep(base, deletions).content });
}
