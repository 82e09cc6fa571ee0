import { expect, test, vi } from 'vitest';
import { node } from '../../../shared/board/testBoards.ts';
import type { DraftWrite } from '../../../shared/channels/imageEditorDraft.ts';
import { invokeMain } from '../../bridge/index.ts';
import { moveUnsavedEdits } from './movedEdits.ts';

vi.mock('../../project/index.ts', () => ({ openBoards: { get: () => null } }));
vi.mock('../../bridge/index.ts', () => ({ currentExpectedUserId: () => 'mina', invokeMain: vi.fn() }));

const document = (id: string, docId: string) =>
  node(id, { data: { imageDocRef: { docId, saveId: `${docId}-saved` } } });

test.each([
  {
    moved: 'an edited image',
    before: document('a', 'doc'),
    after: document('b', 'pasted'),
    draft: { docId: 'doc', nodeId: 'a' },
    written: { docId: 'pasted', boardId: 'to', nodeId: 'b', base: { saveId: 'pasted-saved' } },
  },
  {
    moved: 'a photo whose changes were never saved',
    before: node('photo'),
    after: node('pasted-photo'),
    draft: { docId: 'doc', nodeId: 'photo' },
    written: {
      docId: expect.not.stringMatching(/^doc$/),
      boardId: 'to',
      nodeId: 'pasted-photo',
      base: { saveId: null },
    },
  },
])('keeps the unsaved changes of $moved when it is cut and pasted', async ({ before, after, draft, written }) => {
  const drafts = [
    { ...draft, fileName: 'wall', savedAt: '' },
    { docId: 'other', nodeId: 'other', savedAt: '' },
  ];
  const content = { draftSeq: 3, doc: { ...draft }, base: { contents: 'c' }, surfaces: {}, originals: { c: 'c.bin' } };
  const answers: Record<string, object> = {
    'image-editor-draft:list': { drafts },
    'image-editor-draft:read': { draft: content },
    'image-editor-draft:read-file': { bytes: new Uint8Array([7]) },
  };
  const writes: DraftWrite[] = [];
  vi.mocked(invokeMain as (channel: string, argument: unknown) => Promise<object>).mockImplementation(
    async (channel, argument) => {
      if (channel === 'image-editor-draft:write') writes.push(argument as DraftWrite);
      return { ok: true, ...answers[channel] };
    },
  );
  await moveUnsavedEdits([{ before, after }], { from: 'from', to: 'to' });
  expect(writes).toEqual([expect.objectContaining({ ...written, base: expect.objectContaining(written.base) })]);
  expect(writes[0]?.doc.docId).toBe(writes[0]?.docId);
  expect(writes[0]?.files).toEqual([{ name: 'c.bin', bytes: new Uint8Array([7]) }]);
});
