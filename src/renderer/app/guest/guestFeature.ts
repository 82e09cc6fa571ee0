/** The board features for guests: everything that works without an account and without the desktop program. */
import { coreFeature } from '../../board/coreFeature.ts';
import type { BoardFeature } from '../../board/features.ts';
import { documentView } from '../../board/files/DocumentNode.tsx';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';

const LEFT_OUT: ReadonlySet<string> = new Set([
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
  // The toolbar explains that adding images requires the program.
  tools: (coreFeature.tools ?? []).map((tool) =>
    tool.id === 'picture' ? { ...tool, appOnlyChannel: 'asset:save' } : tool,
  ),
  actions: (coreFeature.actions ?? []).filter(isForGuests),
  takeFiles() {
    addToast({ type: 'info', message: textOf('guest:noFiles'), replaceKey: 'guest-files' });
    return [];
  },
};

/** The feature for guests with view access only. */
export const viewerFeature: BoardFeature = { ...guestFeature, id: 'viewer', actions: [], settings: {} };
