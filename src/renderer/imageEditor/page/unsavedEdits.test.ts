import { expect, it } from 'vitest';
import { findUnsavedEdits } from './unsavedEdits.ts';

const copy = (docId: string, savedAt: string, nodeId = 'photo') => ({ docId, nodeId, savedAt, fileName: '' });
const copies = [copy('old', '2026-01-01'), copy('new', '2026-01-02'), copy('other', '2026-01-03', 'sofa')];
const saved = { id: 'saved', data: { imageDocRef: { docId: 'new', saveId: 'first' } } };

it.each([
  ['the latest changes of a photo', [], 'photo', 'new'],
  ['no changes of a document that has its own node', [saved], 'photo', 'old'],
  ['nothing for a photo without changes', [], 'lamp', undefined],
])('opens %s', (_, nodes, nodeId, docId) => {
  expect(findUnsavedEdits(copies, nodeId, nodes)?.docId).toBe(docId);
});
