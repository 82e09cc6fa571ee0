/** Content from other programs that is pasted into a page or dropped on it. A page can only show stored pictures. */
import { createExtension, trackPosition } from '@blocknote/core';
import { Selection, TextSelection } from 'prosemirror-state';
import { captureAccountScope } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import {
  outsideAddress,
  type PasteNotice,
  type PasteTarget,
  pasteHtmlWithCopiedImages,
  pasteMarkdownWithCopiedImages,
  pasteUriListImage,
} from './outsidePictures.ts';

/** The editor marks its own content with this type. */
const OWN_CONTENT = 'blocknote/html';

/** Returns false if the editor can handle the paste itself. */
export function pasteWithPictures({ clipboardData }: ClipboardEvent, editor: PageEditorCore): boolean {
  if (!clipboardData || clipboardData.types.includes(OWN_CONTENT)) return false;
  const { from, to } = editor.prosemirrorState.selection;
  return takeContent(clipboardData, editor, { from, to });
}

/** The editor itself would insert pictures with addresses of the web, which disappear when the page is saved. */
export const dropWithPictures = createExtension(({ editor }) => ({
  key: 'dropWithPictures',
  mount({ dom, signal }) {
    const onDrop = (event: DragEvent) => {
      const { dataTransfer, clientX: left, clientY: top } = event;
      if (!dataTransfer || !editor.isEditable || dataTransfer.types.includes(OWN_CONTENT)) return;
      const place = editor.prosemirrorView?.posAtCoords({ left, top });
      if (!place) return;
      const isTaken = takeContent(dataTransfer, editor, { from: place.pos, to: place.pos });
      if (!isTaken) return;
      event.preventDefault();
      event.stopPropagation();
    };
    // Before the editor's own listeners, which take every drop.
    dom.addEventListener('drop', onDrop, { capture: true, signal });
  },
}));

function takeContent(data: DataTransfer, editor: PageEditorCore, range: { from: number; to: number }): boolean {
  const html = data.getData('text/html');
  const words = data.getData('text/plain');
  const addresses = data.getData('text/uri-list');
  const paste = html
    ? hasOutsidePicture(html) && pasteHtmlWithCopiedImages
    : /!\[[^\]]*\]\(\s*<?https?:/.test(words)
      ? pasteMarkdownWithCopiedImages
      : outsideAddress(addresses) && pasteUriListImage;
  if (!paste) return false;
  paste(pasteTargetAt(editor, range), html || words || addresses, showProgress, captureAccountScope()).catch(() => {
    // The account has changed. The next one must not get this content.
  });
  return true;
}

function hasOutsidePicture(html: string): boolean {
  const content = new DOMParser().parseFromString(html, 'text/html');
  return [...content.querySelectorAll('img')].some((image) => outsideAddress(image.getAttribute('src')));
}

/** Copying takes a while, in which the user may continue elsewhere on the page. */
function pasteTargetAt(editor: PageEditorCore, range: { from: number; to: number }): PasteTarget {
  const [from, to] = [trackPosition(editor, range.from), trackPosition(editor, range.to)];
  const insert = (paste: () => void) => {
    const { selection } = editor.prosemirrorState;
    const [anchor, head] = [trackPosition(editor, selection.anchor), trackPosition(editor, selection.head)];
    const hasMoved = selection.from !== from() || selection.to !== to();
    if (hasMoved) select(editor, from(), to());
    paste();
    if (hasMoved) select(editor, anchor(), head());
  };
  return {
    pasteHTML: (html) => insert(() => editor.pasteHTML(html)),
    pasteMarkdown: (markdown) => insert(() => editor.pasteMarkdown(markdown)),
  };
}

function select(editor: PageEditorCore, anchor: number, head: number): void {
  editor.transact((change) => {
    const [start, end] = [change.doc.resolve(anchor), change.doc.resolve(head)];
    change.setSelection(start.pos === end.pos ? Selection.near(start) : TextSelection.between(start, end));
  });
}

const showProgress: PasteNotice = (kind, { failedCount = 0 }) => {
  const words = {
    copying: i18n.t('pages:editor.picturesCopying'),
    copied: i18n.t('pages:editor.picturesCopied'),
    failed: i18n.t('pages:editor.picturesFailed', { count: failedCount }),
  };
  const type = { copying: 'info', copied: 'success', failed: 'warning' } as const;
  addToast({ type: type[kind], message: words[kind], replaceKey: 'page-paste' });
};
