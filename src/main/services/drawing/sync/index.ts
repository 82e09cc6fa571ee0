/** The server synchronization of drawing documents. */
export { createDrawingServerSync } from './drawingServerSync.ts';
export { createMarkupAiDrafts } from './markupAiDrafts.ts';
