/** The AI tools that belong to the image editor. `app` adds them to the list of all tools. */
import { Expand, PenLine } from 'lucide-react';
import type { PlainRecord } from '../../../shared/board/model.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { openToolWith } from '../../ai/kit/page/openToolWith.ts';
import type { AiTool } from '../../ai/tools/registry.ts';
import type { Restore } from '../../ai/tools/tool.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { openInEditor } from '../page/openRequests.ts';
import { FOCUS_EXTEND_TOOL, IMAGE_EDIT_TOOL } from './imageEditSettings.ts';
import { submitFocusExtend, submitImageEdit } from './submitImageEdit.ts';

const restoreSettings: Restore = ({ options }) => recordOf(recordOf(options.img2imgEdit).settings) as PlainRecord;

export const IMAGE_EDITOR_TOOLS: readonly AiTool[] = [
  {
    id: IMAGE_EDIT_TOOL,
    label: 'tools:ai.imageEdit',
    icon: PenLine,
    submit: submitImageEdit,
    historyTypes: ['IMG2IMG'],
    historyFeatures: ['imgEdit'],
    historyFilters: { historyFeature: 'imgEdit', includeLegacyHistoryOptionFallback: true },
    products: ['imgEdit'],
    restore: restoreSettings,
    editor: {
      open: () => openPage('imageEditor'),
      async reopen({ settings, source, boardId }) {
        // Loaded on demand, because all windows load the list of tools when they start.
        const { prepareEdit } = await import('./reopenRecipe.ts');
        prepareEdit(settings, source.boardId);
        // The areas of the earlier edit only fit the original picture.
        openInEditor({ kind: 'picture', picture: source, ignoresEdits: true }, { boardId });
      },
    },
  },
  {
    id: FOCUS_EXTEND_TOOL,
    label: 'tools:ai.focusExtend',
    icon: Expand,
    submit: submitFocusExtend,
    historyTypes: ['IMG2IMG', 'FOCUS_EXTEND'],
    historyFeatures: ['focusExtend'],
    historyFilters: { historyFeature: 'imgEdit', focusExtendMode: 'any', includeLegacyHistoryOptionFallback: true },
    products: ['focusExtend'],
    restore: restoreSettings,
    changesFraming: true,
    page: () => import('../focusExtend/FocusExtendPage.tsx'),
    toolbar: {
      group: 'change',
      run: ({ canvas, item }) => void openToolWith(canvas, item.node, FOCUS_EXTEND_TOOL),
    },
  },
];
