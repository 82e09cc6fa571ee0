import { useBlockNoteEditor, useDictionary, useEditorState } from '@blocknote/react';
import { TextAlignCenter, TextAlignEnd, TextAlignStart } from 'lucide-react';
import { setCellAttr } from 'prosemirror-tables';
import { recordOf, textOf } from '../../../../../shared/records/looseValues.ts';
import { placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import { selectedCellFormatting } from '../layout/tableCommands.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { RibbonButton } from './RibbonButton.tsx';

const ICONS = { left: TextAlignStart, center: TextAlignCenter, right: TextAlignEnd };
type Alignment = keyof typeof ICONS;

/** Replaces the editor's own buttons, which compare whole blocks after every letter. That is slow in large tables. */
export function AlignButtons() {
  const { formatting_toolbar: words } = useDictionary();
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const now = useEditorState({ editor, selector: () => alignmentOf(editor) });
  const align = (alignment: Alignment) => () => {
    if (selectedCellFormatting(editor)) editor.exec(setCellAttr('textAlignment', alignment));
    else
      editor.transact(() => {
        for (const block of selectedBlocks(editor)) {
          if ('textAlignment' in block.props) editor.updateBlock(block.id, { props: { textAlignment: alignment } });
        }
      });
    editor.focus();
  };
  return (['left', 'center', 'right'] as const).map((alignment) => (
    <RibbonButton
      key={alignment}
      icon={ICONS[alignment]}
      label={words[`align_${alignment}`].tooltip}
      pressed={now === alignment}
      disabled={!now}
      onClick={align(alignment)}
    />
  ));
}

function alignmentOf(editor: PageEditorCore): string {
  const cell = selectedCellFormatting(editor);
  if (cell) return cell.alignment;
  // A selection can start with a table or an estimate, which has no alignment.
  const first = selectedBlocks(editor).find(({ props }) => 'textAlignment' in props);
  return textOf(recordOf(first?.props).textAlignment);
}

function selectedBlocks(editor: PageEditorCore) {
  if (placeBetweenBlocks(editor.prosemirrorState.selection)) return [];
  return editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block];
}
