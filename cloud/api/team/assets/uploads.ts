/** Uploads of team files. Both versions of the protocol use the same rows and differ only in their messages. */
import type {
  TeamAssetAbandonReason,
  TeamAssetAuthorityKind,
} from '../../../../src/shared/teamAssets/uploadV2Messages.ts';
import type { Cloud, CloudUser, SignedPut } from '../../../contract.ts';
import { Refusal } from '../../refusal.ts';
import { readRights, registerUploadedAsset, teamKey } from './objects.ts';

export interface TeamUpload {
  id: string;
  operation_id: string;
  board_id: string;
  organization_id: string | null;
  authority_kind: TeamAssetAuthorityKind;
  ref_type: 'board_node' | 'page_image' | 'pre_submit_prepared_reference';
  ref_id: string;
  target_id: string | null;
  asset_id: string;
  size_bytes: number;
  mime_type: string;
  file_ext: string;
  needs_proof: boolean;
  state: 'prepared' | 'verified' | 'finalized' | 'abandoned';
  reason_code: TeamAssetAbandonReason | null;
  store_id: string | null;
  state_revision: number | null;
  asset_object_id: string | null;
  reference_id: string;
  begun_at: Date;
}

export type NewUpload = Pick<
  TeamUpload,
  | 'operation_id'
  | 'board_id'
  | 'authority_kind'
  | 'ref_type'
  | 'ref_id'
  | 'target_id'
  | 'asset_id'
  | 'size_bytes'
  | 'mime_type'
  | 'file_ext'
>;

/** How the client must send the bytes, if at all. */
export type Transfer = { kind: 'skip_put' } | { kind: 'put_canonical' | 'put_proof'; put: SignedPut };

/** Clients reject URLs with any other lifetime. */
export const UPLOAD_SECONDS = 300;
/**
 * An upload expires if no saved board shows its image by then. That happens when the user removes the image before
 * saving.
 */
const DEFAULT_LIFE_SECONDS = 24 * 60 * 60;
const DRAFT_LIFE_MS = 24 * 60 * 60 * 1000;
const MEMBERS = ['board_id', 'ref_type', 'ref_id', 'asset_id', 'size_bytes', 'mime_type', 'file_ext'] as const;

/**
 * Starts an upload, or continues the one with the same operation id. It ends immediately if the user may not upload.
 */
export async function beginUpload(cloud: Cloud, user: CloudUser, wanted: NewUpload): Promise<TeamUpload> {
  const rights = await readRights(cloud, wanted.board_id, user);
  const mayUpload = rights?.may_edit && rights.authority_kind === wanted.authority_kind;
  const organization = mayUpload ? rights.organization_id : null;
  const row = {
    ...wanted,
    user_id: user.id,
    organization_id: organization,
    begun_at: new Date(cloud.now()),
    // Also required for files that the team doesn't have yet, because a colleague may upload the file in the meantime.
    needs_proof: wanted.authority_kind === 'external_editor',
    ...(!organization && { state: 'abandoned', reason_code: 'access_revoked' }),
  };
  const names = Object.keys(row);
  const [upload] = await cloud.database.sql<TeamUpload>(
    `insert into api.team_asset_uploads (${names}) values (${names.map((_name, index) => `$${index + 1}`)})
       on conflict (user_id, operation_id) do update set operation_id = excluded.operation_id returning *`,
    Object.values(row),
  );
  if (!upload || MEMBERS.some((member) => String(upload[member]) !== String(wanted[member]))) {
    throw new Refusal(409, 'team_asset_upload_operation_drift');
  }
  return currentState(cloud, user, upload);
}

/** Returns null if the account has no such upload. */
export async function findUpload(
  cloud: Cloud,
  user: CloudUser,
  ids: { uploadId: string; operationId: string; boardId: string },
): Promise<TeamUpload | null> {
  const [upload] = await cloud.database.sql<TeamUpload>(
    'select * from api.team_asset_uploads where id = $1 and operation_id = $2 and board_id = $3 and user_id = $4',
    [ids.uploadId, ids.operationId, ids.boardId, user.id],
  );
  return upload ? currentState(cloud, user, upload) : null;
}

/** Ends an upload that can no longer be finalized, so that no program waits for it forever. */
async function currentState(cloud: Cloud, user: CloudUser, upload: TeamUpload): Promise<TeamUpload> {
  if (upload.state === 'finalized' || upload.state === 'abandoned') return upload;
  const lifeSeconds = Number(cloud.settings.TARVEXBRD_TEAM_UPLOAD_SECONDS ?? DEFAULT_LIFE_SECONDS);
  const isExpired = upload.begun_at.getTime() + lifeSeconds * 1000 <= cloud.now();
  const rights = await readRights(cloud, upload.board_id, user);
  // A team member who is now an external editor could otherwise continue an upload that needs no proof.
  const mayContinue = rights?.may_edit && rights.authority_kind === upload.authority_kind;
  if (mayContinue && !isExpired) return upload;
  // An external editor who has joined the team may still edit, so the program must upload the file again.
  const reason = isExpired || rights?.may_edit ? 'expired' : 'access_revoked';
  return change(cloud, upload, 'abandoned', { reason_code: reason });
}

export async function transferOf(cloud: Cloud, upload: TeamUpload): Promise<Transfer> {
  const key = uploadKey(upload);
  if (await cloud.objects.head(cloud.buckets.assets, key)) return { kind: 'skip_put' };
  const put = cloud.objects.presignPut(cloud.buckets.assets, key, {
    contentType: upload.mime_type,
    size: Number(upload.size_bytes),
    sha256: upload.asset_id,
    expiresSeconds: UPLOAD_SECONDS,
  });
  return { kind: upload.needs_proof ? 'put_proof' : 'put_canonical', put };
}

/** Registers the uploaded bytes as a file of the team. Returns null if they haven't arrived yet. */
export async function verifyUpload(cloud: Cloud, upload: TeamUpload): Promise<TeamUpload | null> {
  if (upload.state !== 'prepared') return upload;
  const { organization_id: organization, board_id, asset_id, file_ext } = upload;
  const { objects, buckets } = cloud;
  const uploaded = await objects.head(buckets.assets, uploadKey(upload));
  if (!uploaded || !organization) return null;
  const key = teamKey(organization, upload);
  // The file of an external editor may be the first copy that the team gets.
  const stored = (await objects.head(buckets.assets, key)) ?? (await objects.copy(buckets.assets, uploaded.key, key));
  if (!stored) return null;
  const object = await registerUploadedAsset(cloud, {
    organization,
    boardId: board_id,
    assetId: asset_id,
    fileExt: file_ext,
    stored,
  });
  const isPrepared = upload.ref_type === 'pre_submit_prepared_reference';
  if (isPrepared) {
    // The program releases this reference when the draft is sent or discarded.
    await cloud.database.sql(
      `insert into api.asset_references (ref_type, ref_id, asset_id, board_id, expires_at) values ($1, $2, $3, $4, $5)
         on conflict (ref_type, ref_id, asset_id) do update set expires_at = excluded.expires_at`,
      [upload.ref_type, `${upload.ref_id}:${object.id}`, asset_id, board_id, new Date(cloud.now() + DRAFT_LIFE_MS)],
    );
  }
  const verified = await change(cloud, upload, isPrepared ? 'finalized' : 'verified', {
    asset_object_id: object.id,
  });
  if (upload.needs_proof) await cloud.objects.remove(cloud.buckets.assets, uploadKey(upload));
  // The board may have been saved with the image before the upload was verified.
  await cloud.database.sql('select internal.finalize_team_uploads(array[$1])', [upload.ref_id]);
  const [current] = await cloud.database.sql<TeamUpload>('select * from api.team_asset_uploads where id = $1', [
    upload.id,
  ]);
  return current ?? verified;
}

/** Updates the upload only if its state is unchanged, because another request may have ended it meanwhile. */
async function change(
  cloud: Cloud,
  upload: TeamUpload,
  state: TeamUpload['state'],
  fields: Partial<TeamUpload>,
): Promise<TeamUpload> {
  const names = Object.keys(fields);
  const [changed] = await cloud.database.sql<TeamUpload>(
    `update api.team_asset_uploads set state = $3, ${names.map((name, index) => `${name} = $${index + 4}`)}
       where id = $1 and state = $2 returning *`,
    [upload.id, upload.state, state, ...Object.values(fields)],
  );
  if (changed) return changed;
  const [current] = await cloud.database.sql<TeamUpload>('select * from api.team_asset_uploads where id = $1', [
    upload.id,
  ]);
  return current ?? upload;
}

/** Returns the object key for the upload. Proofs are stored separately, and are deleted after the comparison. */
function uploadKey(upload: TeamUpload): string {
  const organization = upload.organization_id ?? '';
  return teamKey(upload.needs_proof ? `${organization}/proofs/${upload.id}` : organization, upload);
}
