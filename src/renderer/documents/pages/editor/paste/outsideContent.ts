/** Stores the images in pasted and dropped content, because pages can only show stored ones. */
import { createExtension, markdownToHTML } from '@blocknote/core';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { PAGE_INLINE_IMAGE_TYPE, parsePageAssetUrl } from '../../../../../shared/pages/pageBlocks.ts';
import { extractPageImageAssetIds } from '../../../../../shared/pages/pageImages.ts';
import { captureAccountScope } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { readCopiedFromBoard } from '../../../../project/pictures/copiedFromBoard.ts';
import { addToast } from '../../../../ui/index.ts';
import { pages } from '../../state/index.ts';
import type { PageEditorCore, PagePartialBlock } from '../pageSchema.tsx';
import { insertAtCursor, insertPictures, showFailure, showPasteNotice } from '../pictures/insertPictures.ts';
import {
  outsideAddress,
  pasteHtmlWithCopiedImages,
  pasteMarkdownWithCopiedImages,
  pasteUriListImage,
} from '../pictures/outsidePictures.ts';
import { duringUpload, uploadPageImage } from '../pictures/pagePictures.ts';
import { OWN_CONTENT, SOURCE_PROJECT } from './copyForOthers.ts';

const TEXT = 'p, h1, h2, h3, h4, h5, h6, blockquote';

/** Returns false if the editor can insert the content itself. `blockId` is the block on which it was dropped. */
export function takeOutsideContent(editor: PageEditorCore, data: DataTransfer, blockId: string | null = null): boolean {
  const isOwn = data.types.includes(OWN_CONTENT);
  const html = isOwn ? fromOtherProject(data) : data.getData('text/html');
  if (isOwn && !html) return false;
  const insert = insertAtCursor(editor, blockId);
  const files = [...data.files];
  const images = files.filter(({ type }) => type.startsWith('image/'));
  if (images.length < files.length) {
    addToast({ type: 'error', message: i18n.t('pages:editor.onlyPictures'), replaceKey: 'page-wrong-files' });
    if (images.length === 0) return true;
  }
  const { body } = parse(html);
  // Browsers and Word also copy a single image as an address, which other programs often can't read.
  if (images.length > 0 && !body.textContent.trim()) {
    void insertPictures(images, insert);
    return true;
  }
  const pasteHTML = (content: string) => {
    const blocks = editor.tryParseHTMLToBlocks(withPlacedImages(content)) as PagePartialBlock[];
    insert(blocks);
    return extractPageImageAssetIds(blocks);
  };
  const target = { pasteHTML, pasteMarkdown: (text: string) => pasteHTML(markdownToHTML(text)) };
  const scope = captureAccountScope();
  const words = data.getData('text/plain');
  const addresses = data.getData('text/uri-list');
  const board = readCopiedFromBoard(html);
  let pasted: Promise<unknown>;
  if (board?.hasImages) {
    showPasteNotice('copying', {});
    pasted = board
      .readHtml((image) => uploadPageImage(image))
      .then(({ html, failedCount }) => {
        pasteHTML(html);
        showPasteNotice(failedCount ? 'failed' : 'copied', { failedCount });
      });
  } else if ([...body.querySelectorAll('img')].some((image) => outsideAddress(image.getAttribute('src'))))
    pasted = pasteHtmlWithCopiedImages(target, html, showPasteNotice, scope);
  else if (!html && /!\[[^\]]*\]\(\s*<?https?:/.test(words))
    pasted = pasteMarkdownWithCopiedImages(target, words, showPasteNotice, scope);
  else if (!html && /^https?:/m.test(addresses)) pasted = pasteUriListImage(target, addresses, showPasteNotice, scope);
  else return false;
  // If the account has changed, the content must not be pasted into a page of the next one.
  duringUpload(pasted).catch((error) => codeOf(error) !== 'account_changed' && showFailure(error));
  return true;
}

/** Members of this project may not be able to see the images of another one, so these are stored again. */
function fromOtherProject(data: DataTransfer): string {
  const projectId = data.getData(SOURCE_PROJECT);
  if (!projectId || projectId === pages.store.getState().activeBoardId) return '';
  const copied = parse(data.getData('text/html'));
  const { body } = parse(data.getData(OWN_CONTENT));
  for (const element of body.querySelectorAll<HTMLElement>('[data-url]')) {
    const image = copied.querySelector(`img[data-asset-id="${parsePageAssetUrl(element.dataset.url)}"]`);
    if (image) element.append(image.cloneNode());
  }
  return body.innerHTML;
}

/** The editor leaves out images that are within a text or cell. */
function withPlacedImages(html: string): string {
  const { body } = parse(html);
  for (const image of [...body.querySelectorAll('img')].reverse()) {
    if (image.closest('[data-url]')) continue;
    if (image.closest('td, th')) {
      const inline = body.ownerDocument.createElement('span');
      Object.assign(inline.dataset, {
        inlineContentType: PAGE_INLINE_IMAGE_TYPE,
        url: image.getAttribute('src') ?? '',
      });
      image.replaceWith(inline);
    } else image.closest(TEXT)?.after(image);
  }
  return body.innerHTML;
}

export const dropOutsideContent = createExtension(({ editor }) => ({
  key: 'dropOutsideContent',
  mount({ dom, signal }) {
    const core = editor as unknown as PageEditorCore;
    /** The empty area around the text also belongs to the page. */
    const isOnPage = ({ target }: DragEvent) =>
      editor.isEditable && target instanceof Element && (dom.contains(target) || target.contains(dom));
    const onDragOver = (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files') && isOnPage(event)) event.preventDefault();
    };
    const onDrop = (event: DragEvent) => {
      if (!event.dataTransfer || !isOnPage(event)) return;
      const block = (event.target as Element).closest('[data-node-type="blockOuter"]');
      if (!takeOutsideContent(core, event.dataTransfer, block?.getAttribute('data-id') ?? null)) return;
      event.preventDefault();
      event.stopPropagation();
    };
    document.addEventListener('dragover', onDragOver, { signal });
    document.addEventListener('drop', onDrop, { capture: true, signal });
  },
}));

/** Parsing does not run scripts or load any resources. */
const parse = (html: string): Document => new DOMParser().parseFromString(html, 'text/html');
