import { expect, it } from 'vitest';
import * as Y from 'yjs';
import { createStore } from 'zustand/vanilla';
import { createCollaborationBinding } from '../../../shared/board/collaboration/collaborationBinding.ts';
import { createBoardCollaborationDocument } from '../../../shared/board/collaboration/documentWriting.ts';
import { board, node } from '../../../shared/board/testBoards.ts';
import type { BoardCollaborationController } from './boardCollaborationController.ts';
import { createLiveBody } from './liveBody.ts';

it('keeps unsynced words in a text that a colleague deleted after sharing has started', () => {
  const written = (textHtml: string) => board({ nodes: [node('note', { data: { textHtml } })] });
  const documentId = `board_collab_${crypto.randomUUID()}`;
  const server = createBoardCollaborationDocument({ boardId: 'house', documentId, content: board({ nodes: [] }) });
  const binding = createCollaborationBinding({ boardId: 'house', state: Y.encodeStateAsUpdate(server) });
  const controller = { binding, state: createStore(() => ({ status: 'connected' })) };
  const body = createLiveBody(controller as unknown as BoardCollaborationController, true);
  body.takeEdits({ base: written('sofa'), mine: written('red sofa') });
  expect(binding.snapshot).toEqual(written('red sofa'));
});
