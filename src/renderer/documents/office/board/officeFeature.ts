import { Download, FileText, SquareCheck } from 'lucide-react';
import type { ActionContext } from '../../../board/actions/boardAction.ts';
import type { BoardFeature } from '../../../board/features.ts';
import { downloadOfficeFile, finishOfficeFile, openFiles } from '../openFiles.ts';
import { chooseOfficeFile, OfficeLayer } from './OfficeLayer.tsx';
import { officeView } from './OfficeNode.tsx';
import { addOfficeFiles, officeFileOf } from './officeCards.ts';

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
      visible: (context) => openFiles.getState().files[onlyFile(context)?.id ?? '']?.editing === 'button',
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
  /** Leaves presentations to the slides feature, which asks whether to convert them. */
  takeFiles(canvas, files, at) {
    const taken = files.filter(({ name }) => OFFICE_FILE.test(name));
    if (taken.length) void addOfficeFiles(canvas, taken, at);
    return files.filter((file) => !taken.includes(file));
  },
  Overlay: OfficeLayer,
};
