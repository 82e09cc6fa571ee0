/** Uploads images of team pages as the team's assets, so that they remain when their author leaves the team. */
import { randomUUID } from 'node:crypto';
import type { PageFailure, PageRecord, PublicEditLease } from '../../../shared/channels/pages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import type { TeamAssetAuthorityKind } from '../../../shared/teamAssets/uploadV2Messages.ts';
import { EXT_BY_MIME, isImageSize, isTeamImageMimeType } from '../../../shared/teamAssets/uploadV2Values.ts';
import { createAccountGuard } from '../../supabase/auth/accountGuard.ts';
import { bytesOf } from '../../utils/byteSlices.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { validateImageMagic } from '../teamAssets/client/rules.ts';
import type { TeamAssetDesktopClient, TeamAssetUploadV2Input } from '../teamAssets/clientContract.ts';
import { putTeamBytes } from '../teamAssets/teamAssetV2Driver.ts';

/**
 * Names just the methods that the upload uses, so any object with these methods will do.
 */
interface TeamPageImageParts {
  pages: { getPage(pageId: string): Promise<{ success: true; page: PageRecord | null } | PageFailure> };
  lease: { renew(pageId: string, windowId: string): Promise<PublicEditLease | PageFailure> };
  client: Pick<TeamAssetDesktopClient, 'beginV2' | 'statusV2' | 'putV2' | 'verifyV2'>;
}

/**
 * These types describe what a window should send. The values are unchecked until
 * uploadTeamPageImage has tested them.
 */
export interface TeamPageImage {
  pageId: string;
  bytes: Uint8Array;
  mimeType: string;
  expectedUserId: string;
}

/** The upload becomes permanent with the next save of the page that shows the image. */
export async function uploadTeamPageImage(
  { pages, lease, client }: TeamPageImageParts,
  { pageId: sentId, bytes: sent, mimeType, expectedUserId }: TeamPageImage,
  windowId: string,
): Promise<{ success: true; assetId: string }> {
  const mediaInvalid = 'team_asset_desktop_media_invalid';
  const [pageId, bytes] = [textOf(sentId), bytesOf(sent)];
  // Runs before any request. It also narrows mimeType to the team image types, which the lookup of
  // the file extension below relies on.
  if (!pageId || !bytes || !isImageSize(bytes.length) || !isTeamImageMimeType(mimeType)) throw codedError(mediaInvalid);
  // The type is merely what the sender declares, so it is checked together with the bytes
  // themselves.
  validateImageMagic({ buffer: bytes, mimeType, failureCode: mediaInvalid });
  const account = createAccountGuard({
    expectedUserId: expectedUserId ?? null,
    accountChanged: () => codedError('project_write_account_changed'),
  });
  // Repeated after the waits below, because the user can switch accounts during any of them, and
  // the upload must not go on under another account.
  account.assertCurrent();

  const found = await pages.getPage(pageId);
  account.assertCurrent();
  // A failed lookup and a page that doesn't exist both become null, and so end in the same error
  // as a page that isn't a team page.
  const page = found.success ? found.page : null;
  // The page must belong to a team and a board, must not be deleted, and must be the very page
  // that was asked for.
  const isTeamPage = page?.scopeType === 'team' && page.id === pageId && page.boardId && !page.deletedAt;
  if (!isTeamPage) throw codedError('team_page_upload_target_invalid');
  // Renew the lease first: only the window that edits the page can save it with the image.
  const renewed = await lease.renew(pageId, windowId);
  account.assertCurrent();
  if (!renewed.success) throw codedError(renewed.error || 'page_edit_lease_lost');

  // The id is the hash of the content, so the same image gets the same id each time, and both
  // attempts below share it.
  const assetId = await sha256Of(bytes);
  // Makes one full attempt under the given authority: begin, send the bytes, verify. It returns
  // the answer of the last step it reached and leaves the judgement to the code below.
  const sendAs = async (expectedAuthorityKind: TeamAssetAuthorityKind) => {
    // The random ids are made anew for each attempt but stay the same through its steps, so a
    // second attempt is a separate operation.
    const upload: TeamAssetUploadV2Input = {
      pageId,
      boardId: page.boardId,
      assetId,
      sizeBytes: bytes.length,
      mimeType,
      fileExt: EXT_BY_MIME[mimeType],
      operationId: randomUUID(),
      finalizeRequestId: randomUUID(),
      expectedAuthorityKind,
      expectedAccountScope: account.scope,
    };
    const begun = await client.beginV2(upload);
    account.assertCurrent();
    // Only a prepared upload can take bytes. A failure or another state, such as abandoned, goes
    // back to the caller at once.
    if (!begun.success || begun.state !== 'prepared') return begun;
    const { uploadId, organizationId, action } = begun;
    // With skip_put no bytes are sent, but the upload is still verified.
    if (action.kind !== 'skip_put') await putTeamBytes(client, { ...upload, uploadId, organizationId, action, bytes });
    account.assertCurrent();
    const verified = await client.verifyV2({ ...upload, uploadId });
    account.assertCurrent();
    return verified;
  };
  // There are at most two attempts. An answer without success isn't tried again; the second
  // attempt follows an abandoned one alone.
  let answer = await sendAs('team_member');
  // The server ends the upload of people who were invited to this project, but don't belong to the team.
  if (answer.success && answer.state === 'abandoned') answer = await sendAs('external_editor');
  // Both states count as done. Anything else throws, including a second attempt that is abandoned
  // too, so an asset id is returned only after verification.
  const isVerified = answer.success && (answer.state === 'verified_pending_snapshot' || answer.state === 'finalized');
  if (!isVerified) throw codedError('team_page_upload_verification_failed');
  return { success: true, assetId };
}
