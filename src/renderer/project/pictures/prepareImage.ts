import { hasBlobUnstableAppearance } from '../../../shared/assets/imageAppearance.ts';
import type { ImportImageMode } from '../../../shared/assets/importImage.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';
import { imageSourceOf } from './imageSource.ts';

/** Converts an image that the page cannot read, or makes it smaller. Returns null if that is impossible. */
export async function prepareImage(
  image: Blob,
  mode: ImportImageMode,
  invoke: InvokeMain = invokeMain,
): Promise<Blob | null> {
  const answer = await invoke('asset:prepare-import-image', { ...(await imageSourceOf(image)), mode });
  return answer.ok ? new Blob([Uint8Array.from(answer.bytes)], { type: answer.mimeType }) : null;
}

/** Converts files whose colors or orientation would differ between the window and its scaled copies. */
export async function withStableAppearance(image: Blob): Promise<Blob> {
  return (await hasBlobUnstableAppearance(image)) ? ((await prepareImage(image, 'convert')) ?? image) : image;
}
