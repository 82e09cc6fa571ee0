/**
 * Adds web addresses to the board. The card appears immediately; the title and the image of the page are loaded
 * afterwards.
 */
import { splitAssetIds } from '../../../shared/board/assets/splitAssetIds.ts';
import type { BoardNode, PlainRecord, Point } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { openExternalLink } from '../../platform/openExternalLink.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { besideSameNode } from '../canvas/freePlaces.ts';
import { assignToFrames } from '../gestures/frameMembers.ts';
import { type LinkData, linkOf } from './linkOf.ts';
import { BARE_LINK_SIZE, fittingSize } from './linkSizes.ts';

/** Returns the URL if the text consists of a single web address, otherwise null. */
export function pastedLink(text: string): string | null {
  // The whole trimmed text must be one http or https address without spaces. Hosts without a dot,
  // such as localhost, and addresses with a user name or password give null. The result is the
  // normalized form of the parsed URL, so it can differ from the typed text.
  const written = text.trim();
  if (!/^https?:\/\/\S+$/i.test(written)) return null;
  const address = URL.parse(written);
  return address?.hostname.includes('.') && !address.username && !address.password ? address.href : null;
}

export async function addLinkCard(canvas: BoardCanvasCore, url: string, about: Point): Promise<void> {
  // Centers the bare card on the given point, 160 to the left and 36 up, and lets besideSameNode
  // derive the final position from that.
  const position = besideSameNode(canvas.state.getState().scene, 'linkNode', {
    x: Math.round(about.x - BARE_LINK_SIZE.width / 2),
    y: Math.round(about.y - BARE_LINK_SIZE.height / 2),
  });
  const id = `link_${crypto.randomUUID()}`;
  const data = { url, label: hostOf(url) } satisfies Partial<LinkData>;
  const node: BoardNode = { id, type: 'linkNode', position, style: { ...BARE_LINK_SIZE }, data };
  // If the edit is rejected, there is no card to select or fill.
  if (!canvas.edit([{ type: 'nodes.add', nodes: assignToFrames(canvas, [node]) }]).ok) return;
  canvas.selectAdded({ nodes: [id] });
  // The promise resolves only after the preview attempt. Its result is ignored, so a failed
  // attempt leaves the bare card in place.
  await fillLinkCard(canvas, id);
}

/** Loads the title, description and image of the page. Returns false if that fails. */
export async function fillLinkCard(canvas: BoardCanvasCore, id: string): Promise<boolean> {
  const node = nodeOf(canvas, id);
  const url = node && linkOf(node).url;
  if (!url) return false;
  // A rejected call becomes null, so it ends in the same way as an answer that is not ok: the card
  // stays unchanged.
  const answer = await invokeMain('link:fetch-preview', { url }).catch(() => null);
  if (!answer?.ok) return false;
  const { title, description, siteName, imageDataUrl } = answer.preview;
  const words = {
    label: splitAssetIds(title) || hostOf(url),
    description: splitAssetIds(description),
    siteName: splitAssetIds(siteName) || hostOf(url),
  };
  // Without an image, or if saving it fails, the words are still written to the card.
  const picture = imageDataUrl && (await savePicture(canvas, id, imageDataUrl));
  // The card is read again after the awaits, because it may have been moved, resized or edited
  // since the first lookup.
  const card = canvas.state.getState().scene.byId.get(id);
  // The card may have been deleted in the meantime.
  if (!card) return false;
  const data: Partial<LinkData> = { ...words, ...(picture && { previewAssetId: picture }) };
  // The stored data is merged with the new data, so an image that the card already has counts for
  // the size. A null result leaves the style out of the patch and keeps the size that the user
  // chose.
  const style = fittingSize(card, { ...linkOf(card.node), ...data });
  return canvas.edit(
    [{ type: 'nodes.patch', patches: [{ id, set: { data: data as PlainRecord, ...(style && { style }) } }] }],
    'with-addition',
  ).ok;
}

/**
 * Returns null if the image cannot be read or saved, or if the card is gone by the time the image
 * is decoded. Errors are logged and not passed on, so that fillLinkCard can continue with the
 * words.
 */
async function savePicture(canvas: BoardCanvasCore, id: string, dataUrl: string): Promise<string | null> {
  try {
    const image = await (await fetch(dataUrl)).blob();
    const item = canvas.state.getState().scene.byId.get(id);
    return item ? (await canvas.assets.saveImage(image, { ...item, id })).assetId : null;
  } catch (error) {
    console.warn('[board] the picture of a link could not be saved:', messageOf(error));
    return null;
  }
}

export const openLink = (node: BoardNode): Promise<void> => openExternalLink(linkOf(node).url);

export function hostOf(url: string): string {
  return (URL.parse(url)?.hostname ?? url).replace(/^www\./, '');
}

function nodeOf(canvas: BoardCanvasCore, id: string): BoardNode | undefined {
  return canvas.state.getState().scene.byId.get(id)?.node;
}
