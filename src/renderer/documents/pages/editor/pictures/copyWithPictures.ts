/**
 * Embeds the images of a page in the content that is copied to other programs. They can't read the addresses of stored
 * images, and would show broken ones.
 */
import { type BlockNoteEditor, createExtension, selectedFragmentToHTML } from '@blocknote/core';
import { type EditorState, Selection } from 'prosemirror-state';
import { CellSelection, selectedRect } from 'prosemirror-tables';
import { parsePageAssetUrl } from '../../../../../shared/pages/pageBlocks.ts';
import { pages } from '../../state/index.ts';
import { selectHiddenLines } from '../closedToggles.ts';
import { copyWholeRows } from '../layout/tableSlices.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { correctCopied } from '../typing/copiedContent.ts';
import { OWN_CONTENT } from './incomingContent.ts';
import { noteSourceProject } from './otherProjectPictures.ts';
import { MISSING_IMAGE } from './pagePictures.ts';

export const copyWithPictures = createExtension(({ editor }) => ({
  key: 'copyWithPictures',
  mount({ dom, root, signal }) {
    let shown = new Map<string, string>();
    let visibleSelection: Selection | null = null;
    let firstCell: number | null = null;
    for (const type of ['copy', 'cut', 'dragstart'] as const) {
      // The editor removes cut images from the page before it writes the clipboard, so read them first.
      const prepare = ({ target }: Event) => {
        shown = shownImages(dom);
        const { selection } = editor.prosemirrorState;
        // A handle drags whole blocks, which include their hidden lines.
        const isInText = target instanceof Node && dom.contains(target);
        visibleSelection = isInText && selectHiddenLines(editor as unknown as PageEditorCore) ? selection : null;
        copyWholeRows(editor.prosemirrorState.selection);
        firstCell = selection instanceof CellSelection ? firstCellOf(editor.prosemirrorState) : null;
      };
      const embed = (event: Event & Partial<ClipboardEvent & DragEvent>) => {
        const data = event.clipboardData ?? event.dataTransfer;
        if (type === 'copy' && !editor.isEditable && copyReadOnly(editor, event)) event.preventDefault();
        if (visibleSelection && type !== 'dragstart') selectAgain(editor, visibleSelection);
        if (type === 'cut' && firstCell !== null && editor.isEditable) moveToCell(editor, firstCell);
        if (!data?.types.includes(OWN_CONTENT)) return;
        noteSourceProject(data);
        const { html, text } = correctCopied(data.getData('text/html'), data.getData(OWN_CONTENT));
        data.setData('text/html', embedImages(html, shown));
        data.setData('text/plain', text);
      };
      // The handles of blocks are beside the text, and fill the data in a listener of their own.
      const source = type === 'dragstart' ? root : dom;
      source.addEventListener(type, prepare, { capture: true, signal });
      source.addEventListener(type, embed, { signal });
    }
  },
}));

/**
 * The editor leaves copies from read-only pages to the browser. They would lack the source project, and other projects
 * could not show the images.
 */
function copyReadOnly(editor: BlockNoteEditor, { clipboardData }: Partial<ClipboardEvent>): boolean {
  const view = editor.prosemirrorView;
  const selected = getSelection();
  if (!clipboardData || !selected || selected.isCollapsed || view.state.selection.empty) return false;
  const { commonAncestorContainer: common } = selected.getRangeAt(0);
  const element = common instanceof Element ? common : common.parentElement;
  // The editor only knows selections in its text, not those in the fields of an estimate or around the page.
  if (element?.closest('[contenteditable="false"]') !== view.dom) return false;
  const { clipboardHTML, externalHTML, markdown } = selectedFragmentToHTML(view, editor);
  clipboardData.setData(OWN_CONTENT, clipboardHTML);
  clipboardData.setData('text/html', externalHTML);
  clipboardData.setData('text/plain', markdown);
  return true;
}

/** Selects only the visible lines again, or moves the cursor to the place where they were cut. */
function selectAgain(editor: BlockNoteEditor, visible: Selection): void {
  editor.transact((change) => {
    const isCut = change.doc !== visible.$from.doc;
    change.setSelection(isCut ? Selection.near(change.doc.resolve(visible.from)) : visible);
  });
}

function firstCellOf(state: EditorState): number {
  const { map, top, left, table, tableStart } = selectedRect(state);
  return tableStart + map.positionAt(top, left, table);
}

/** The editor moves the cursor to the last cell that was cut, and the cells would be pasted from there on. */
function moveToCell(editor: BlockNoteEditor, cell: number): void {
  editor.transact((change) => change.setSelection(Selection.near(change.doc.resolve(cell + 1))));
}

/** Maps the stored addresses to the loaded images. */
function shownImages(dom: HTMLElement): Map<string, string> {
  const images = [...dom.querySelectorAll<HTMLElement>('[data-url]')].flatMap((element): [string, string][] => {
    const src = element.querySelector('img')?.src;
    return src?.startsWith('data:') && src !== MISSING_IMAGE ? [[element.dataset.url ?? '', src]] : [];
  });
  return new Map(images);
}

function embedImages(html: string, shown: ReadonlyMap<string, string>): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const images = [...body.querySelectorAll('img')].filter((image) => parsePageAssetUrl(image.getAttribute('src')));
  if (images.length === 0) return html;
  for (const image of images) {
    const url = image.getAttribute('src') ?? '';
    const address = shown.get(url);
    const copied = address ? image : body.ownerDocument.createElement('span');
    if (address) image.src = address;
    else {
      // The photo is still loading. Other programs get its name, but boards and slides can read the stored one.
      copied.textContent = image.alt;
      image.replaceWith(copied);
    }
    delete copied.dataset.url;
    copied.dataset.assetId = parsePageAssetUrl(url) ?? '';
    copied.dataset.projectId = pages.store.getState().activeBoardId ?? '';
  }
  return body.innerHTML;
}
