import { SideMenuExtension } from '@blocknote/core/extensions';
import {
  BlockColorsItem,
  DragHandleMenu,
  RemoveBlockItem,
  SideMenu,
  type SideMenuProps,
  TableColumnHeaderItem,
  TableRowHeaderItem,
  useBlockNoteEditor,
  useComponentsContext,
  useDictionary,
  useExtensionState,
} from '@blocknote/react';
import { useTranslation } from 'react-i18next';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import type { PageEditorCore } from './pageSchema.tsx';
import { groupOf, joinPictures, neighbourOf, separatePictures } from './pictures/sideBySide.ts';

export function PageSideMenu(props: SideMenuProps) {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const block = useExtensionState(SideMenuExtension, { editor, selector: (state) => state?.block });
  const level = block?.type === 'heading' ? String(recordOf(block.props).level) : undefined;
  return (
    <div className="sorn-side-menu" data-level={level}>
      <SideMenu {...props} dragHandleMenu={PageBlockHandleMenu} />
    </div>
  );
}

function PageBlockHandleMenu() {
  const { drag_handle: words } = useDictionary();
  return (
    <DragHandleMenu>
      <RemoveBlockItem>{words.delete_menuitem}</RemoveBlockItem>
      <BlockColorsItem>{words.colors_menuitem}</BlockColorsItem>
      <TableRowHeaderItem>{words.header_row_menuitem}</TableRowHeaderItem>
      <TableColumnHeaderItem>{words.header_column_menuitem}</TableColumnHeaderItem>
      <SideBySideMenuItem />
    </DragHandleMenu>
  );
}

/** Puts a picture beside its neighbour, or such a group back under each other. */
function SideBySideMenuItem() {
  const { t } = useTranslation('pages');
  const { Generic } = useComponentsContext() ?? {};
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const blockId = useExtensionState(SideMenuExtension, { editor, selector: (state) => state?.block.id });
  const block = blockId && editor.getBlock(blockId);
  if (!Generic || !block) return null;
  const group = groupOf(editor, block);
  if (!group && !neighbourOf(editor, block)) return null;
  return (
    <Generic.Menu.Item
      className="bn-menu-item"
      onClick={() => (group ? separatePictures(editor, group.id) : joinPictures(editor, block.id))}
    >
      {t(group ? 'editor.separate' : 'editor.sideBySide')}
    </Generic.Menu.Item>
  );
}
