/**
 * Lets users drag items of the library to slides, pages, AI tools and the image editor. These only know dropped files, so
 * each item is read and dropped again as a file.
 */
import { useEffect } from 'react';
import { pause } from '../../shared/async/pause.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { i18n } from '../locales/index.ts';
import { addToast } from '../ui/index.ts';
import { readOnlinePicture } from './board/onlineItems.ts';
import { readDraggedItems, readDraggedOnlineItems } from './draggedItems.ts';
import { readItemFile } from './readItemFile.ts';

const PAGE_CHECK_MS = 50;
const EDITORS = '[data-slide-stage], [data-page-detail], [data-source-drop], [data-image-editor]';

export function useDropsOnDocuments(): void {
  useEffect(() => {
    const ending = new AbortController();
    const settings = { capture: true, signal: ending.signal };
    for (const type of ['dragenter', 'dragover'] as const) addEventListener(type, acceptItems, settings);
    addEventListener('drop', (event) => void dropAsFiles(event), settings);
    return () => ending.abort();
  }, []);
}

/** Without this, pages would refuse the items while they are dragged. */
function acceptItems(event: DragEvent): void {
  const editor = editorBelow(event);
  const isAccepted = editor && !editor.dispatchEvent(withFiles(event, [new File([], 'image.png')]));
  if (isAccepted) event.preventDefault();
}

async function dropAsFiles(event: DragEvent): Promise<void> {
  const editor = editorBelow(event);
  if (!editor) return;
  event.preventDefault();
  event.stopPropagation();
  const address = location.hash;
  const reading = [
    ...(readDraggedOnlineItems(event.dataTransfer) ?? []).map(readOnlinePicture),
    ...(readDraggedItems(event.dataTransfer) ?? []).map(async (item) => (await readItemFile(item))?.[0]),
  ].map((file) => file.catch((error) => console.warn('[library] an item could not be read:', messageOf(error))));
  const page = await shownPage(editor);
  const files = (await Promise.all(reading)).filter((file) => file !== undefined);
  // Reading takes long with a slow connection, and the window may show another document or page by then.
  const isOpen = (await shownPage(editor)) === page && editor.isConnected && location.hash === address;
  if (isOpen && files.length > 0) editor.dispatchEvent(withFiles(event, files));
  const missing = reading.length - (isOpen ? files.length : 0);
  if (missing === 0) return;
  await i18n.loadNamespaces('library');
  addToast({ type: 'error', message: i18n.t('library:notInserted', { count: missing }), replaceKey: 'library-drop' });
}

/** Slides show the previous page until the next one is loaded. The address is the same for all of their pages. */
async function shownPage(editor: Element): Promise<string | null> {
  while (editor.isConnected && editor.getAttribute('aria-busy') === 'true') await pause(PAGE_CHECK_MS);
  return editor.getAttribute('data-slide-stage');
}

function editorBelow({ target, dataTransfer }: DragEvent): Element | null {
  const isItem = readDraggedItems(dataTransfer) ?? readDraggedOnlineItems(dataTransfer);
  return isItem && target instanceof Element ? target.closest(EDITORS) : null;
}

function withFiles({ type, clientX, clientY }: DragEvent, files: readonly File[]): DragEvent {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  return new DragEvent(type, { bubbles: true, cancelable: true, clientX, clientY, dataTransfer });
}
