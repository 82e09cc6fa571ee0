/**
 * Lets users drag items of the library to slides, pages, AI tools and the image editor. These only know dropped files, so
 * each item is read and dropped again as a file.
 */
import { useEffect } from 'react';
import { pause } from '../../shared/async/pause.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import { i18n } from '../locales/index.ts';
import { dropArrivingFiles } from '../platform/arrivingFiles.ts';
import { addToast } from '../ui/index.ts';
import { readOnlinePicture } from './board/onlineItems.ts';
import { readDraggedItems, readDraggedOnlineItems } from './draggedItems.ts';
import { readItemFile } from './readItemFile.ts';

const PAGE_CHECK_MS = 50;
const SLIDES = '[data-slide-stage]';
const EDITORS = `${SLIDES}, [data-page-detail], [data-source-drop], [data-image-editor]`;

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
  const reading = [
    ...(readDraggedOnlineItems(event.dataTransfer) ?? []).map(readOnlinePicture),
    ...(readDraggedItems(event.dataTransfer) ?? []).map(async (item) => (await readItemFile(item))?.[0]),
  ].map((file) => file.catch((error) => console.warn('[library] an item could not be read:', messageOf(error))));
  const files = Promise.all(reading).then((all) => all.filter((file) => file !== undefined));
  const isInserted = editor.matches(SLIDES)
    ? await dropOnSlides(editor, event, files)
    : await dropWhenRead(editor, event, files);
  const missing = reading.length - (isInserted ? (await files).length : 0);
  if (missing === 0) return;
  await i18n.loadNamespaces('library');
  addToast({ type: 'error', message: i18n.t('library:notInserted', { count: missing }), replaceKey: 'library-drop' });
}

/** Returns false if the slides were closed before. */
async function dropOnSlides(editor: Element, event: DragEvent, files: Promise<readonly File[]>): Promise<boolean> {
  while (editor.isConnected && editor.getAttribute('aria-busy') === 'true') await pause(PAGE_CHECK_MS);
  if (!editor.isConnected) return false;
  // The user may turn the page while the files are being downloaded.
  dropArrivingFiles(editor, withFiles(event, []), files);
  return true;
}

/** Returns false if the window shows another document by then. Reading takes long with a slow connection. */
async function dropWhenRead(editor: Element, event: DragEvent, files: Promise<readonly File[]>): Promise<boolean> {
  const address = location.hash;
  const read = await files;
  if (!editor.isConnected || location.hash !== address) return false;
  if (read.length > 0) editor.dispatchEvent(withFiles(event, read));
  return true;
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
