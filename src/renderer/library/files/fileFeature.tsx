import { Download, FolderArchive } from 'lucide-react';
import type { ActionContext } from '../../board/actions/boardAction.ts';
import type { BoardFeature } from '../../board/features.ts';
import { togglePanel } from '../../board/screen/sidePanel.ts';
import { hasAccessTo } from '../../project/access/hasAccessTo.ts';
import { DroppedFiles } from './dropOnBoard.ts';
import { FilePanel } from './FilePanel.tsx';
import { fileCardView, libraryFileOf } from './fileCards.tsx';
import { downloadFiles } from './transfers.ts';

function filesOf({ items }: ActionContext) {
  const files = items.map(({ node }) => (node.type === 'fileLinkNode' ? libraryFileOf(node) : null));
  return files.every((file) => file !== null) ? files : [];
}

/** Shows the large files of a project, in a panel beside the board and as cards on it. */
export const fileFeature: BoardFeature = {
  id: 'files',
  texts: ['fileLibrary'],
  nodeViews: { fileLinkNode: fileCardView },
  tools: [
    {
      id: 'files',
      label: 'fileLibrary:title',
      icon: FolderArchive,
      group: 'library',
      readOnly: true,
      isAllowed: ({ board }) => hasAccessTo(board),
      run: () => togglePanel('files'),
    },
  ],
  actions: [
    {
      id: 'downloadFiles',
      group: 'file',
      icon: Download,
      label: 'fileLibrary:download',
      visible: (context) => filesOf(context).length > 0,
      run: (context) => void downloadFiles(filesOf(context)),
    },
  ],
  Overlay: DroppedFiles,
  SidePanel: FilePanel,
};
