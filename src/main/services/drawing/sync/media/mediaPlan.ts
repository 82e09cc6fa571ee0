/** Which pictures a document should keep on the server, by what this computer has and what the server has already. */
import type { DrawingManifest } from '../../../../../shared/drawing/drawingManifest.ts';
import type { DrawingOverlayMediaEntry } from '../../../../../shared/drawing/overlayMedia.ts';
import { sha256OfFile } from '../../../../utils/contentHash.ts';
import type { LocalFileStorage } from '../../../storage/localFileStorageService.ts';
import { drawingDocumentAssetPath } from '../../drawingPaths.ts';
import type { DrawingServerSyncState } from '../syncState.ts';

/** For so long a picture that a team refused is not sent again. */
const TEAM_MEDIA_RETRY_MS = 30 * 60_000;

export interface DrawingMediaPlan {
  entries: readonly PlannedMedia[];
  /** Asset ids of the files on this computer, by file name. */
  hashes: Readonly<Record<string, string>>;
  /** Without repeats, sorted. */
  ids: readonly string[];
  /** The time of every refusal that still holds, by asset id. */
  refused: Readonly<Record<string, number>>;
  issue: 'markup_media_file_missing' | null;
}

export interface PlannedMedia {
  assetId: string;
  media: DrawingOverlayMediaEntry;
  /** The file is on this computer. */
  local: boolean;
}

type KnownMedia = Pick<DrawingServerSyncState, 'mediaHashes' | 'syncedMedia' | 'refusedMedia'>;

export async function planMedia(
  { id: documentId, overlayMedia }: Pick<DrawingManifest, 'id' | 'overlayMedia'>,
  { files, rootDir, known }: { files: Pick<LocalFileStorage, 'exists'>; rootDir: string; known: KnownMedia },
): Promise<DrawingMediaPlan> {
  const entries: PlannedMedia[] = [];
  const hashes: Record<string, string> = {};
  for (const entry of overlayMedia) {
    const path = drawingDocumentAssetPath(documentId, entry.fileName, rootDir);
    // Picture files are named by their content, so a known hash stays good.
    const found = (await files.exists(path))
      ? (known.mediaHashes[entry.fileName] ?? (await sha256OfFile(path).catch(() => null)))
      : null;
    // A damaged file counts as missing: it would take the place of the sound one on the server.
    const hash = found && mediaIdOfAsset(found) === entry.id ? found : null;
    // What the server keeps stays, although this computer could not fetch it.
    const assetId = hash ?? known.syncedMedia?.find((id) => mediaIdOfAsset(id) === entry.id);
    if (assetId) entries.push({ assetId, media: entry, local: hash !== null });
    if (hash) hashes[entry.fileName] = hash;
  }
  const ids = [...new Set(entries.map(({ assetId }) => assetId))].sort();
  const issue = entries.length < overlayMedia.length ? 'markup_media_file_missing' : null;
  return { entries, hashes, ids, refused: heldRefusals(known.refusedMedia, ids), issue };
}

/** The pictures that a push wants the server to keep. */
export function wantedMedia({ ids, refused }: DrawingMediaPlan): string[] {
  return ids.filter((id) => !(id in refused));
}

export function mediaIssueOf({ refused, issue }: DrawingMediaPlan): string | null {
  return Object.keys(refused).length > 0 ? 'markup_media_team_unshared' : issue;
}

export function mediaIdOfAsset(assetId: string): string {
  return `media_${assetId.slice(0, 32)}`;
}

function heldRefusals(refusedMedia: KnownMedia['refusedMedia'], ids: readonly string[]): Record<string, number> {
  const held = Object.entries(refusedMedia ?? {}).filter(
    ([id, refusedAt]) => ids.includes(id) && Date.now() - refusedAt < TEAM_MEDIA_RETRY_MS,
  );
  return Object.fromEntries(held);
}
