/**
 * Determines which images the server should keep for a document, from the local files and the images that are already
 * on the server.
 */
import { mediaIdOfAsset } from '../../../../../shared/drawing/drawingIds.ts';
import type { DrawingManifest } from '../../../../../shared/drawing/drawingManifest.ts';
import type { DrawingOverlayMediaEntry } from '../../../../../shared/drawing/overlayMedia.ts';
import { sha256OfFile } from '../../../../utils/contentHash.ts';
import type { LocalFileStorage } from '../../../storage/localFileStorageService.ts';
import { drawingDocumentAssetPath } from '../../drawingPaths.ts';
import type { DrawingServerSyncState } from '../syncState.ts';

/** If a team refuses an image, it is not sent again for this long. */
const TEAM_MEDIA_RETRY_MS = 30 * 60_000;

export interface DrawingMediaPlan {
  entries: readonly PlannedMedia[];
  /** Asset ids of the local files, by file name. */
  hashes: Readonly<Record<string, string>>;
  /** Sorted and without duplicates. */
  ids: readonly string[];
  /** The times of all refusals that are still valid, by asset id. */
  refused: Readonly<Record<string, number>>;
  /** The media ids of images that are neither on this computer nor known to be on the server. */
  missing: readonly string[];
}

export interface PlannedMedia {
  assetId: string;
  media: DrawingOverlayMediaEntry;
  /** True if the file is on this computer. */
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
    // Image files are named by their content, so a known hash stays valid.
    const found = (await files.exists(path))
      ? (known.mediaHashes[entry.fileName] ?? (await sha256OfFile(path).catch(() => null)))
      : null;
    // Treat a damaged file as missing: it would replace the intact one on the server.
    const hash = found && mediaIdOfAsset(found) === entry.id ? found : null;
    // Keep images that are on the server, even if this computer could not download them.
    const assetId = hash ?? known.syncedMedia?.find((id) => mediaIdOfAsset(id) === entry.id);
    if (assetId) entries.push({ assetId, media: entry, local: hash !== null });
    if (hash) hashes[entry.fileName] = hash;
  }
  const ids = [...new Set(entries.map(({ assetId }) => assetId))].sort();
  const planned = new Set(entries.map(({ media }) => media.id));
  const missing = overlayMedia.map(({ id }) => id).filter((id) => !planned.has(id));
  return { entries, hashes, ids, refused: heldRefusals(known.refusedMedia, ids), missing };
}

/** Returns the images that the server should keep after a push. */
export function wantedMedia({ ids, refused }: DrawingMediaPlan): string[] {
  return ids.filter((id) => !(id in refused));
}

export function mediaIssueOf({ refused, missing }: Pick<DrawingMediaPlan, 'refused' | 'missing'>): string | null {
  if (Object.keys(refused).length > 0) return 'markup_media_team_unshared';
  return missing.length > 0 ? 'markup_media_file_missing' : null;
}

/**
 * Returns whether an image that a team has refused can be sent again. Without any times, the user has tried again, but the
 * attempt did not reach the server.
 */
export function canRetryRefusedMedia({ refusedMedia }: Pick<KnownMedia, 'refusedMedia'>): boolean {
  const times = Object.values(refusedMedia ?? {});
  return times.length === 0 || !times.every(isHeld);
}

function heldRefusals(refusedMedia: KnownMedia['refusedMedia'], ids: readonly string[]): Record<string, number> {
  const held = Object.entries(refusedMedia ?? {}).filter(([id, refusedAt]) => ids.includes(id) && isHeld(refusedAt));
  return Object.fromEntries(held);
}

const isHeld = (refusedAt: number) => Date.now() - refusedAt < TEAM_MEDIA_RETRY_MS;
