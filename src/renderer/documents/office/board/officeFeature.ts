import { Download, FileText, SquareCheck } from 'lucide-react';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import type { ActionContext } from '../../../board/actions/boardAction.ts';
import type { BoardFeature } from '../../../board/features.ts';
import { offerUnsyncedEdits, settleUnsyncedEdits } from '../newVersions.ts';
import { downloadOfficeFile, finishOfficeFile, openFiles } from '../openFiles.ts';
import { chooseOfficeFile, OfficeLayer } from './OfficeLayer.tsx';
import { officeView } from './OfficeNode.tsx';
import { addOfficeFiles, officeFileOf } from './officeCards.ts';

/** Leaves presentations to the slides feature, which asks whether to convert them. */
const OFFICE_FILE = /\.(docx|hwpx?|xls[xm]?|ods|csv)$/i;

function onlyFile({ items: [item, ...others] }: ActionContext) {
  return item && others.length === 0 ? officeFileOf(item.node) : null;
}

/** Shows Word, Hangul, Excel and PowerPoint files as cards, which open in their own programs. */
export const officeFeature: BoardFeature = {
  id: 'officeFiles',
  texts: ['officeFiles'],
  nodeViews: { officeFileNode: officeView },
  tools: [{ id: 'officeFile', label: 'officeFiles:tool', icon: FileText, group: 'insert', run: chooseOfficeFile }],
  actions: [
    {
      id: 'finishOfficeFile',
      group: 'file',
      icon: SquareCheck,
      label: 'officeFiles:finish',
      visible: (context) => memberOf(openFiles.getState().files, onlyFile(context)?.id ?? '')?.editing === 'button',
      run: (context) => void finishOfficeFile(onlyFile(context)?.id ?? ''),
    },
    {
      id: 'downloadOfficeFile',
      group: 'file',
      icon: Download,
      label: 'officeFiles:download',
      visible: (context) => onlyFile(context) !== null,
      run: (context) => void downloadOfficeFile(onlyFile(context)?.id ?? ''),
    },
  ],
  followActions: openFiles.subscribe,
  fileCards: {
    accepts: ({ name }) => OFFICE_FILE.test(name),
    add: (...given) => void addOfficeFiles(...given),
  },
  offerUnsentEdits: () => void offerUnsyncedEdits(),
  /** The server copies its own versions, so the user first decides about newer edits on this computer. */
  async copyDocuments(_boardId, nodes) {
    for (const fileId of new Set(nodes.flatMap((node) => officeFileOf(node)?.id ?? []))) {
      const wantedId = await settleUnsyncedEdits(fileId);
      if (!wantedId) throw codedError('item_copy_unsent');
      // The new file has a card of its own, and may be in a project that the user can still edit.
      if (wantedId !== fileId) throw codedError('office_edits_separate');
    }
  },
  Overlay: OfficeLayer,
};
