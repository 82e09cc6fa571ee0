/*
 * Places the block handles of BlockNote in the left margin of a page and defines the menu behind
 * them. The controller turns the current block into a kind, from which a positioning step gets the
 * vertical offset, while the indent is measured in the window. Pressing a handle selects the block
 * before the menu acts on it. The controller, the handles and the image entry each read the block
 * from the state of `SideMenuExtension`, so none passes it to another.
 */
import { SideMenuExtension } from '@blocknote/core/extensions';
import {
  AddBlockButton,
  BlockColorsItem,
  DragHandleButton,
  DragHandleMenu,
  RemoveBlockItem,
  SideMenu,
  SideMenuController,
  type SideMenuProps,
  TableColumnHeaderItem,
  TableRowHeaderItem,
  useBlockNoteEditor,
  useComponentsContext,
  useDictionary,
  useExtensionState,
} from '@blocknote/react';
import { type ComponentProps, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { recordOf } from '../../../../shared/records/looseValues.ts';
import { selectBlockForHandle } from './currentBlock.ts';
import { KeptSelection } from './KeptSelection.tsx';
import type { PageEditorCore } from './pageSchema.tsx';
import { groupOf, joinPictures, neighborOf, separatePictures } from './pictures/sideBySide.ts';

/** The offset that centers the menu on the first line of a block, in pixels. Text blocks need none. */
const FIRST_LINES: Readonly<Record<string, number>> = { heading1: 21, heading2: 17, heading3: 15.5, table: 15 };

/** Shows the handles of all blocks in the left margin, so that those of indented blocks don't cover any text. */
export function PageSideMenuController() {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  // Reduced to a string, so moving from one paragraph to the next gives an equal value and the
  // position options stay the same.
  const kind = useExtensionState(SideMenuExtension, { editor, selector: (state) => state && kindOf(state.block) });
  const floatingUIOptions = useMemo(() => {
    const inMargin: Middleware = {
      name: 'inMargin',
      // The library only updates the position if this value changes. It compares functions by their source, so `fn` is
      // not enough.
      options: kind,
      // For a level 2 heading that starts 48 pixels to the right of the surface, x shrinks by 48
      // and y grows by 17. Kinds without an entry in `FIRST_LINES` add 0.
      fn: ({ x, y, elements }) => ({
        x: x - surfaceLeftOffset(elements.reference),
        y: y + (FIRST_LINES[kind ?? ''] ?? 0),
      }),
    };
    return { useFloatingOptions: { middleware: [inMargin] } };
  }, [kind]);
  return <SideMenuController sideMenu={PageSideMenu} floatingUIOptions={floatingUIOptions} />;
}

type FloatingOptions = NonNullable<ComponentProps<typeof SideMenuController>['floatingUIOptions']>;
/**
 * Derived from the props of the controller, so the positioning library need not be imported here.
 * `Extract` drops the members of the union that have no `fn`.
 */
type Middleware = Extract<
  NonNullable<NonNullable<FloatingOptions['useFloatingOptions']>['middleware']>[number],
  { fn: unknown }
>;

/**
 * Headings get their level appended, such as "heading2", to match the keys of `FIRST_LINES`. Other
 * blocks keep their type.
 */
function kindOf({ type, props }: { type: string; props: object }): string {
  return type === 'heading' ? `heading${recordOf(props).level}` : type;
}

/** Returns the indent of the menu's block, in window pixels. */
function surfaceLeftOffset(anchor: Element | { getBoundingClientRect(): { left: number }; contextElement?: Element }) {
  // The anchor can be a virtual one that only has a rectangle. Its `contextElement`, if present,
  // then leads to the surface.
  const element = anchor instanceof Element ? anchor : anchor.contextElement;
  const surface = element?.closest('.bn-editor');
  // With the anchor at 148 and the surface at 100, the result is 48. An anchor further left than
  // the surface gives 0 instead of a shift to the right, as does a missing surface.
  return surface ? Math.max(0, anchor.getBoundingClientRect().left - surface.getBoundingClientRect().left) : 0;
}

function PageSideMenu(props: SideMenuProps) {
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const block = useExtensionState(SideMenuExtension, { editor, selector: (state) => state?.block });
  const select = () => {
    // The id is escaped because it stands inside a quoted selector. Without a match,
    // `selectBlockForHandle` gets null.
    const element = editor.domElement?.querySelector(
      `[data-node-type="blockOuter"][data-id="${CSS.escape(block?.id ?? '')}"]`,
    );
    selectBlockForHandle(editor, element ?? null);
  };
  // Pointer down comes before the click and the start of a drag, so the block is already selected
  // when the buttons react to those.
  return (
    <div onPointerDown={select}>
      <SideMenu {...props}>
        <AddBlockButton />
        <DragHandleButton dragHandleMenu={PageBlockHandleMenu} />
      </SideMenu>
    </div>
  );
}

/**
 * Only the two table entries are wrapped: `KeptSelection` puts back the selection from before the
 * click, provided that the size of the document is unchanged.
 */
function PageBlockHandleMenu() {
  const { drag_handle: words } = useDictionary();
  return (
    <DragHandleMenu>
      <RemoveBlockItem>{words.delete_menuitem}</RemoveBlockItem>
      <BlockColorsItem>{words.colors_menuitem}</BlockColorsItem>
      <KeptSelection>
        <TableRowHeaderItem>{words.header_row_menuitem}</TableRowHeaderItem>
        <TableColumnHeaderItem>{words.header_column_menuitem}</TableColumnHeaderItem>
      </KeptSelection>
      <SideBySideMenuItem />
    </DragHandleMenu>
  );
}

/** Places an image beside its neighbor, or separates a group of images. */
function SideBySideMenuItem() {
  const { t } = useTranslation('pages');
  // Without the context, `Generic` is undefined and the entry is left out below, after all hooks
  // have run.
  const { Generic } = useComponentsContext() ?? {};
  const editor = useBlockNoteEditor() as unknown as PageEditorCore;
  const blockId = useExtensionState(SideMenuExtension, { editor, selector: (state) => state?.block.id });
  // Looked up by id in the editor, so a block that no longer exists also leaves the entry out.
  const block = blockId && editor.getBlock(blockId);
  if (!Generic || !block) return null;
  // An existing group takes precedence and is separated as a whole, by its own id. Otherwise the
  // block needs a neighbor to join, and without one there is no entry.
  const group = groupOf(editor, block);
  if (!group && !neighborOf(editor, block)) return null;
  return (
    <Generic.Menu.Item
      className="bn-menu-item"
      onClick={() => (group ? separatePictures(editor, group.id) : joinPictures(editor, block.id))}
    >
      {t(group ? 'editor.separate' : 'editor.sideBySide')}
    </Generic.Menu.Item>
  );
}
