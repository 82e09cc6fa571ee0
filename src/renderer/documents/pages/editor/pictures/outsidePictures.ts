/**
 * Copies the external images in pasted content to the account's storage, and replaces their addresses. Images that
 * cannot be loaded are removed.
 */

import { summarizeDataUrl } from '../../../../../shared/ai/dataUrlSummary.ts';
import type { PageRecord } from '../../../../../shared/channels/pages.ts';
import { codedError, codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { parsePageAssetUrl } from '../../../../../shared/pages/pageBlocks.ts';
import { type AccountScope, type InvokeMain, invokeMain, isAccountScopeCurrent } from '../../../../bridge/index.ts';
import { addressOfStoredImage, openPage, uploadPageImage } from './pagePictures.ts';

/** The key is the original address. The value is empty if copying failed. */
type CopiedImages = ReadonlyMap<string, string>;

export type PasteNotice = (
  kind: 'copying' | 'copied' | 'failed',
  counts: { failedCount?: number; copiedCount?: number },
) => void;

/** Both functions return the ids of the images that are now on the page. */
export interface PasteTarget {
  pasteHTML(html: string): readonly string[];
  pasteMarkdown(markdown: string): readonly string[];
}

const MARKDOWN_PICTURE = /!\[([^\]]*)\]\(\s*<?([^)\s>]+)>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)/g;

/**
 * Browsers copy small images, for example those of a search, as part of the HTML. Shorter ones are empty placeholders
 * for images that the web page had not loaded yet.
 */
const EMBEDDED_PICTURE = /^data:(image\/[\w.+-]+);base64,.{300}/i;

/**
 * Word and Hangul copy images as addresses of temporary files. Pasted content must not read local files, so these are
 * reported as failed. Otherwise, they would disappear without a message when the page is saved.
 */
const LOCAL_FILE = 'file:';

export function outsideAddress(value: string | null | undefined): string | null {
  const url = URL.parse(value?.trim() ?? '');
  const isOutside = url && (['https:', 'http:', LOCAL_FILE].includes(url.protocol) || EMBEDDED_PICTURE.test(url.href));
  return isOutside ? url.href : null;
}

async function copyOutsideImages(
  addresses: readonly string[],
  scope: AccountScope,
  invoke: InvokeMain = invokeMain,
): Promise<CopiedImages> {
  // The user may open another page meanwhile, and a team could not read the images of an account.
  const page = openPage();
  const copied = new Map<string, string>();
  for (const url of new Set(addresses.flatMap((address) => outsideAddress(address) ?? []))) {
    try {
      copied.set(url, (await storeOutsideImage(url, scope, invoke, page)) ?? '');
    } catch (error) {
      requireAccount(scope);
      console.warn('[pages] external image copy failed:', summarizeDataUrl(url), codeOf(error) ?? messageOf(error));
      copied.set(url, '');
    }
    requireAccount(scope);
  }
  return copied;
}

async function storeOutsideImage(
  url: string,
  scope: AccountScope,
  invoke: InvokeMain,
  page: PageRecord | undefined,
): Promise<string | null> {
  if (url.startsWith(LOCAL_FILE)) throw codedError('page_image_file_required');
  const type = EMBEDDED_PICTURE.exec(url)?.[1];
  if (type) {
    const bytes = Uint8Array.fromBase64(decodeURIComponent(url.slice(url.indexOf(',') + 1)));
    return uploadPageImage(new Blob([bytes], { type }), invoke, page);
  }
  const { assetId } = await invoke('asset:copy-external-image', { expectedUserId: scope.userId ?? '', url });
  return addressOfStoredImage(assetId, invoke, page);
}

/** Returns false if there are no external images, so that the editor can handle the paste. */
export async function pasteHtmlWithCopiedImages(
  target: PasteTarget,
  html: string,
  notice: PasteNotice,
  scope: AccountScope,
  invoke?: InvokeMain,
): Promise<boolean> {
  // Parsing does not run scripts or load any resources.
  const pasted = new DOMParser().parseFromString(html, 'text/html');
  const pictures = [...pasted.querySelectorAll('img')].filter((img) => outsideAddress(img.getAttribute('src')));
  if (pictures.length === 0) return false;
  notice('copying', {});
  const addresses = pictures.map((img) => img.getAttribute('src') ?? '');
  const copied = await copyOutsideImages(addresses, scope, invoke);
  for (const img of pictures) {
    const copy = copied.get(outsideAddress(img.getAttribute('src')) ?? '');
    img.removeAttribute('srcset');
    // If a selection starts outside the text of a read-only page, the browser copies the page's blocks. The editor would
    // read the original address from them, which other projects have no access to.
    const block = img.closest<HTMLElement>('[data-url^="tarvexbrd-asset:"]');
    if (copy) {
      img.setAttribute('src', copy);
      if (block) block.dataset.url = copy;
    } else (block ?? img).remove();
  }
  const shown = pasted.body.childNodes.length > 0 ? target.pasteHTML(pasted.body.innerHTML) : [];
  noticeShown(notice, copied, shown);
  return true;
}

export async function pasteMarkdownWithCopiedImages(
  target: PasteTarget,
  markdown: string,
  notice: PasteNotice,
  scope: AccountScope,
  invoke?: InvokeMain,
): Promise<boolean> {
  const addresses = [...markdown.matchAll(MARKDOWN_PICTURE)].flatMap(([, , url]) => outsideAddress(url) ?? []);
  if (addresses.length === 0) return false;
  notice('copying', {});
  const copied = await copyOutsideImages(addresses, scope, invoke);
  const rewritten = markdown.replace(MARKDOWN_PICTURE, (whole, words: string, url: string) => {
    const address = outsideAddress(url);
    if (!address) return whole;
    const copy = copied.get(address);
    return copy ? `![${words}](${copy})` : '';
  });
  noticeShown(notice, copied, rewritten.trim() ? target.pasteMarkdown(rewritten) : []);
  return true;
}

/** Handles a dropped address that comes without HTML. */
export async function pasteUriListImage(
  target: PasteTarget,
  addresses: string,
  notice: PasteNotice,
  scope: AccountScope,
  invoke?: InvokeMain,
): Promise<boolean> {
  // Lines that begin with "#" are comments.
  const url = outsideAddress(addresses.split(/\r?\n/).find((line) => line && !line.startsWith('#')));
  if (!url) return false;
  notice('copying', {});
  const copied = await copyOutsideImages([url], scope, invoke);
  const copy = copied.get(url);
  noticeShown(notice, copied, copy ? target.pasteHTML(`<img src="${copy}">`) : []);
  return true;
}

/** Also counts images as failed that the editor has left out, for example those of embedded objects. */
function noticeShown(notice: PasteNotice, copied: CopiedImages, shown: readonly string[]): void {
  const copiedCount = [...copied.values()].filter((copy) => shown.includes(parsePageAssetUrl(copy) ?? '')).length;
  const failedCount = copied.size - copiedCount;
  notice(failedCount ? 'failed' : 'copied', { failedCount, copiedCount });
}

function requireAccount(scope: AccountScope): void {
  if (!isAccountScopeCurrent(scope)) throw codedError('account_changed');
}
