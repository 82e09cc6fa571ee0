import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { createCollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import { mergeRowEdits, withRowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { board, node } from '../../../shared/board/testBoards.ts';
import { readLeftoverEdits } from './leftoverEdits.ts';

it.each([
  ['adds unsent words if a colleague has written in the same text', false, 'sofa of oak', 'a red sofa of oak'],
  ['adds nothing if the server has stored the edits before the program crashed', false, 'a red sofa', 'a red sofa'],
  ['adds the second word if the server has stored only the first one', false, 'a sofa', 'a red sofa'],
  ['adds nothing if a colleague has deleted words that the server had received', true, 'sofa', 'sofa'],
])('%s, after sharing has ended', (_case, isAcknowledged, newer, merged) => {
  const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa') });
  const state = Y.encodeStateAsUpdate(document);
  const binding = createCollaborationBinding({ boardId: 'house', state });
  mergeRowEdits(binding, { base: binding.snapshot, mine: written('a red sofa') });
  const edit = { operationId: 'edit', documentId, update: Y.encodeStateAsUpdate(binding.doc) };
  const pending = [{ ...edit, ...(isAcknowledged && { isAcknowledged }) }];
  const kept = { state, stored: written('sofa') } as Parameters<typeof readLeftoverEdits>[1];
  expect(withRowEdits(written(newer), readLeftoverEdits('house', kept, pending))).toEqual(written(merged));
});

it('adds only the last words if a colleague has deleted earlier ones that the server had received', () => {
  const written = (textHtml: string, other: string) =>
    board({ nodes: [node('note', { data: { textHtml } }), node('other', { data: { textHtml: other } })] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const document = createBoardCollaborationDocument({ boardId: 'house', documentId, content: written('sofa', 'lamp') });
  const state = Y.encodeStateAsUpdate(document);
  const binding = createCollaborationBinding({ boardId: 'house', state });
  const pending = [written('red sofa', 'lamp'), written('red sofa', 'old lamp')].map((mine, index) => {
    mergeRowEdits(binding, { base: binding.snapshot, mine });
    const edit = { operationId: String(index), documentId, update: Y.encodeStateAsUpdate(binding.doc) };
    return index === 0 ? { ...edit, isAcknowledged: true as const } : edit;
  });
  const kept = { state, stored: written('sofa', 'lamp') } as Parameters<typeof readLeftoverEdits>[1];
  const merged = withRowEdits(written('sofa', 'lamp'), readLeftoverEdits('house', kept, pending));
  expect(merged).toEqual(written('sofa', 'old lamp'));
});
