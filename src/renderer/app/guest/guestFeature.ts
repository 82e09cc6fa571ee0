/** The board features for guests: everything that works without an account and without the desktop program. */
import { readWaiting } from '../../ai/run/waitingNode.ts';
import { videoView } from '../../ai/videos/VideoNode.tsx';
import { isStoredVideo } from '../../ai/videos/videoNodes.ts';
import { coreFeature } from '../../board/coreFeature.ts';
import type { BoardFeature } from '../../board/features.ts';
import { documentView } from '../../board/files/DocumentNode.tsx';
import type { NodeView } from '../../board/nodes/nodeView.ts';
import { textOf } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { PREVIEW_TEXTS, previewViews } from './documentPreviews.tsx';
import type { GuestConnection } from './guestConnection.ts';
import { clipForGuest } from './guestPaste.ts';
import { unfinishedImageView } from './UnfinishedImage.tsx';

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

type NodeViews = NonNullable<BoardFeature['nodeViews']>;

const guestFeature: BoardFeature = {
  ...coreFeature,
  id: 'guest',
  texts: ['guest', 'video', ...PREVIEW_TEXTS],
  viewOf(node) {
    if (readWaiting(node)) return unfinishedImageView;
    return isStoredVideo(node) ? videoView : null;
  },
  nodeViews: { ...coreFeature.nodeViews, ...previewViews, documentFileNode: closedDocument },
  // The toolbar explains that adding images requires the program.
  tools: (coreFeature.tools ?? []).map((tool) =>
    tool.id === 'picture' ? { ...tool, appOnlyChannel: 'asset:save' } : tool,
  ),
  actions: (coreFeature.actions ?? []).filter(isForGuests),
  takeFiles() {
    showNoFiles();
    return [];
  },
};

/** The feature for guests who may edit the board. */
export const editorFeature = ({ removedDocuments }: Pick<GuestConnection, 'removedDocuments'>): BoardFeature => ({
  ...guestFeature,
  limitPaste(canvas, clip) {
    const { board, viewId: canvasId } = canvas;
    const target = { boardId: board.boardId, canvasId, content: canvas.content(), removedDocuments };
    const allowed = clipForGuest(clip, target);
    if (allowed.nodes.length < clip.nodes.length) showNoFiles();
    return allowed;
  },
});

function showNoFiles(): void {
  addToast({ type: 'info', message: textOf('guest:noFiles'), replaceKey: 'guest-files' });
}

/** The feature for guests with view access only. */
export const viewerFeature: BoardFeature = {
  ...guestFeature,
  id: 'viewer',
  nodeViews: enlargeable(guestFeature.nodeViews ?? {}),
  actions: [],
  settings: {},
};

/** Lets a double-click enlarge what can't be opened. On a phone, a whole board is too small to read. */
function enlargeable(views: NodeViews): NodeViews {
  const enlarge: NodeView['open'] = ({ viewport }, item) => viewport.fit(item, { maxZoom: 4 });
  return Object.fromEntries(Object.entries(views).map(([type, view]) => [type, { open: enlarge, ...view }]));
}
