/** What guests can do on a board: everything that needs neither an account nor the program. */
import { coreFeature } from '../../board/coreFeature.ts';
import type { BoardFeature } from '../../board/features.ts';
import { documentView } from '../../board/files/DocumentNode.tsx';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

const LEFT_OUT: ReadonlySet<string> = new Set([
  'picture',
  'savePicture',
  'crop',
  'downloadDocument',
  'refreshLink',
  'exportFrames',
  'exportAllFrames',
]);
const isForGuests = ({ id }: { id: string }) => !LEFT_OUT.has(id);
const { open: _open, ...closedDocument } = documentView;

export const guestFeature: BoardFeature = {
  ...coreFeature,
  id: 'guest',
  texts: ['guest'],
  nodeViews: { ...coreFeature.nodeViews, documentFileNode: closedDocument },
  tools: (coreFeature.tools ?? []).filter(isForGuests),
  actions: (coreFeature.actions ?? []).filter(isForGuests),
  takeFiles() {
    addToast({ type: 'info', message: textOf('guest:noFiles'), replaceKey: 'guest-files' });
    return [];
  },
};
