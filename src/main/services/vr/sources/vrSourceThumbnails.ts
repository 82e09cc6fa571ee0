/** Downloads the thumbnails of tours that were never opened on this computer, when a window shows them. */
import type { SourceTarget, VrSourceFamilyRules } from './vrSourceFamilies.ts';
import { downloadOriginals } from './vrSourceFiles.ts';

interface Thumbnail {
  family: VrSourceFamilyRules;
  target: SourceTarget;
  remoteId: string;
}

export function createVrSourceThumbnails() {
  /** Keys are the local ids of the files, which the tour also uses after it is opened. */
  const listed = new Map<string, Thumbnail>();

  return {
    /** Returns the id with which `load` finds the thumbnail. */
    note(thumbnail: Thumbnail): string {
      const { family, target, remoteId } = thumbnail;
      const localId = family.localAssetId(target, remoteId);
      listed.set(localId, thumbnail);
      return localId;
    },

    /** Returns false if the file is not one of these thumbnails. */
    async load(localId: string): Promise<boolean> {
      const thumbnail = listed.get(localId);
      if (!thumbnail) return false;
      const { family, target, remoteId } = thumbnail;
      await downloadOriginals(family, target, new Map([[remoteId, localId]]));
      return true;
    },

    clear: () => listed.clear(),
  };
}
