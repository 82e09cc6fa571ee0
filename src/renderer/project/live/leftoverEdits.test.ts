import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { createCollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import { mergeRowEdits, withRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { board, node } from '../../../shared/board/testBoards.ts';
import { readLeftoverEdits } from './leftoverEdits.ts';

it.each([
  ['a colleague has written in the same text', 'sofa of oak', 'a red sofa of oak'],
  ['the server has stored the edits before the program crashed', 'a red sofa', 'a red sofa'],
  ['the server has stored only the first word', 'a sofa', 'a red sofa'],
])('adds unsent words to a board that is private again if %s', (_case, newer, merged) => {
  const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa') });
  const state = Y.encodeStateAsUpdate(document);
  const binding = createCollaborationBinding({ boardId: 'house', state });
  mergeRowEdits(binding, { base: binding.snapshot, mine: written('a red sofa') });
  const pending = [{ operationId: 'edit', documentId, update: Y.encodeStateAsUpdate(binding.doc) }];
  const kept = { state, stored: written('sofa') } as Parameters<typeof readLeftoverEdits>[1];
  expect(withRowEdits(written(newer), readLeftoverEdits('house', kept, pending))).toEqual(written(merged));
});
