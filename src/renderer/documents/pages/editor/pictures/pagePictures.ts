/** Loads and uploads the images of pages. They are in the account's storage, and pages contain only their ids. */

import { createContext, useContext, useEffect, useState } from 'react';
import { hasBlobUnstableAppearance } from '../../../../../shared/assets/imageAppearance.ts';
import { IMAGE_HEAD_BYTES, sniffImageKind } from '../../../../../shared/assets/imageSignatures.ts';
import type { PageRecord } from '../../../../../shared/channels/pages.ts';
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../../shared/ids.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { parsePageAssetUrl, toPageAssetUrl } from '../../../../../shared/pages/pageBlocks.ts';
import { memberOf } from '../../../../../shared/records/memberOf.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../../../bridge/index.ts';
import { delayCopiesDuring } from '../../../../project/files/runningImports.ts';
import { accountAssets, createAccountAssets } from '../../../../project/pictures/accountAssets.ts';
import { prepareImage } from '../../../../project/pictures/prepareImage.ts';
import { pages } from '../../state/index.ts';

/** The width of a page on a high-resolution screen. */
const SHOWN_SIDE = 2_048;
const STORED_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];

export type ShowPicture = (url: string) => Promise<string>;

/** Loads the images of a page. Looks in the account's storage first, then for images that other members have added. */
export function createPagePictures(boardId: ProjectId): ShowPicture {
  const others = createAccountAssets({ sharedBoardId: boardId });
  return async (url) => {
    const assetId = parsePageAssetUrl(url);
    if (!assetId) return MISSING_IMAGE;
    return (
      (await accountAssets.loadAsset(assetId, SHOWN_SIDE)) ??
      (await others.loadAsset(assetId, SHOWN_SIDE)) ??
      MISSING_IMAGE
    );
  };
}

/** A transparent pixel, because the editor would show a broken image for an address that it cannot load. */
export const MISSING_IMAGE = 'data:image/gif;base64,R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==';

export const PagePictures = createContext<ShowPicture>(async () => MISSING_IMAGE);

export function usePagePicture(url: string): string | null {
  const show = useContext(PagePictures);
  const [address, setAddress] = useState<string | null>(null);
  useEffect(() => {
    let isShown = true;
    show(url).then(
      (found) => isShown && setAddress(found),
      () => isShown && setAddress(MISSING_IMAGE),
    );
    return () => {
      isShown = false;
    };
  }, [show, url]);
  return address;
}

/**
 * Uploads an image and returns its address for the page. Resolves after the upload, because others could not see the
 * image before.
 */
export async function uploadPageImage(file: Blob, invoke: InvokeMain = invokeMain, page = openPage()): Promise<string> {
  if (!file.type.startsWith('image/')) throw codedError('page_image_file_required');
  const image = await toPageImage(file, invoke);
  const store = () => storePageImage(image, page, invoke);
  if (page?.scopeType !== 'team') return store();
  // The server accepts images for a team page only from the window that has the edit lease. If the user has opened
  // another page meanwhile, that one must not be locked.
  if (page.id !== openPage()?.id) return pages.leases.withPageEditLease(page.id, store);
  await pages.detail.edit();
  return store();
}

/**
 * Converts formats that pages can't show, and corrects the type of files with the wrong extension. Large images are scaled
 * down without a question, because pages show them much smaller. Throws if the file can't be read as an image: the page
 * would show an empty frame.
 */
async function toPageImage(file: Blob, invoke: InvokeMain): Promise<Blob> {
  const isLarge = file.size > MAX_ASSET_BYTES;
  const type = sniffImageKind(new Uint8Array(await file.slice(0, IMAGE_HEAD_BYTES).arrayBuffer())) ?? '';
  const isShown = STORED_TYPES.includes(type);
  if (isShown && !isLarge && !(await hasBlobUnstableAppearance(file))) return new Blob([file], { type });
  const converted =
    (!isLarge && (await prepareImage(file, 'convert', invoke))) || (await prepareImage(file, 'shrink', invoke));
  if (!converted && !isShown) throw codedError('page_image_file_required');
  return converted || new Blob([file], { type });
}

/** For a team page, this window must have the edit lease. */
export async function storePageImage(
  file: Blob,
  page: Pick<PageRecord, 'id' | 'scopeType'> | undefined,
  invoke: InvokeMain = invokeMain,
): Promise<string> {
  const assetId = await (page?.scopeType === 'team'
    ? saveForTeam(await toTeamImage(file, invoke), page.id, invoke)
    : saveForAccount(file, invoke));
  const url = toPageAssetUrl(assetId);
  if (!url) throw codedError('page_asset_remote_metadata_missing');
  return url;
}

/** Returns the page address of an image that is already in the account's storage. */
export async function addressOfStoredImage(
  assetId: string,
  invoke: InvokeMain,
  page: PageRecord | undefined,
): Promise<string | null> {
  return page?.scopeType === 'team'
    ? uploadPageImage(await accountAssets.readFile(assetId), invoke, page)
    : toPageAssetUrl(assetId);
}

async function saveForAccount(file: Blob, invoke: InvokeMain): Promise<string | null> {
  const saved = await invoke('asset:save', {
    expectedUserId: currentExpectedUserId(),
    base64Data: new Uint8Array(await file.arrayBuffer()).toBase64(),
    mimeType: file.type,
    includeRemoteMetadata: true,
  });
  return saved.assetObjectId && saved.r2Key ? saved.assetId : null;
}

/** Teams can't store GIF images. */
async function toTeamImage(file: Blob, invoke: InvokeMain): Promise<Blob> {
  return (file.type === 'image/gif' && (await prepareImage(file, 'convert', invoke))) || file;
}

/** The images of a team page belong to the team. */
async function saveForTeam(file: Blob, pageId: string, invoke: InvokeMain): Promise<string> {
  const saved = await invoke('pages:upload-image', {
    pageId,
    bytes: new Uint8Array(await file.arrayBuffer()),
    mimeType: file.type,
    expectedUserId: currentExpectedUserId() ?? '',
  });
  if (!saved.success) throw codedError(saved.error);
  return saved.assetId;
}

export const isOnTeamPage = (): boolean => openPage()?.scopeType === 'team';

export function openPage(): PageRecord | undefined {
  const { selectedPageId, activeBoardId, pagesByBoard } = pages.store.getState();
  return memberOf(pagesByBoard, activeBoardId ?? '')?.find(({ id }) => id === selectedPageId);
}

/** Until the image is in the page, its window stays open, and copies of the page wait. */
export function duringUpload<Result>(task: Promise<Result>): Promise<Result> {
  const page = openPage();
  return page ? delayCopiesDuring(page.boardId, delayCopiesDuring(page.id, task)) : task;
}
