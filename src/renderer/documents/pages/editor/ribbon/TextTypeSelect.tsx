import {
  blockTypeSelectItems,
  useBlockNoteEditor,
  useComponentsContext,
  useEditorState,
  usePortalElement,
} from '@blocknote/react';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import type { PageEditorCore } from '../pageSchema.tsx';

export type TextType = Pick<ReturnType<typeof blockTypeSelectItems>[number], 'type' | 'props'>;

/** Replaces the editor's own menu, which also turns selected tables, estimates and images into empty lines. */
export function TextTypeSelect() {
  const { FormattingToolbar } = useComponentsContext() ?? {};
  const portalElement = usePortalElement();
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const items = blockTypeSelectItems(editor);
  const selected = useEditorState({
    editor,
    selector: () => {
      const [first] = selectedTexts(editor);
      return first ? items.findIndex((item) => hasTextType(first, item)) : -1;
    },
  });
  if (!FormattingToolbar || selected < 0 || !editor.isEditable) return null;
  return (
    <FormattingToolbar.Select
      className="bn-select"
      portalElement={portalElement}
      items={items.map(({ name, icon: Icon, ...textType }, index) => ({
        text: name,
        icon: <Icon size={16} />,
        isSelected: index === selected,
        onClick: () => void setTextType(editor, textType),
      }))}
    />
  );
}

/** Changes all selected lines, for example to headings. Returns false if no text is selected. */
export function setTextType(editor: PageEditorCore, { type, props }: TextType): boolean {
  const texts = selectedTexts(editor);
  editor.transact(() => {
    for (const { id } of texts) editor.updateBlock(id, { type, props } as never);
  });
  return texts.length > 0;
}

function selectedTexts(editor: PageEditorCore) {
  const blocks = editor.getSelection()?.blocks ?? [editor.getTextCursorPosition().block];
  return blocks.filter(({ content }) => Array.isArray(content));
}

function hasTextType(block: { type: string; props: object }, { type, props = {} }: TextType): boolean {
  return block.type === type && Object.entries(props).every(([name, value]) => recordOf(block.props)[name] === value);
}
