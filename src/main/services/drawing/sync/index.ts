/** The server's half of drawing documents. While a part is null, documents stay on this computer. */
import type { CreateDrawingServerSync, MarkupAiDrafts } from '../syncContract.ts';

export const createDrawingServerSync: CreateDrawingServerSync | null = null;
export const createMarkupAiDrafts: (() => MarkupAiDrafts) | null = null;
