/** Thumbnails of tours that nobody opened on this computer yet. They are loaded when a window shows them. */
import type { SourceTarget, VrSourceFamilyRules } from './vrSourceFamilies.ts';
import { downloadOriginals } from './vrSourceFiles.ts';

interface Thumbnail {
  family: VrSourceFamilyRules;
  target: SourceTarget;
  remoteId: string;
}

export function createVrSourceThumbnails() {
  /** By the id that the file has on this computer, which the tour uses, too, once it is opened. */
  const listed = new Map<string, Thumbnail>();

  return {
    /** Returns the id under which `load` finds the thumbnail. */
    note(thumbnail: Thumbnail): string {
      const { family, target, remoteId } = thumbnail;
      const localId = family.localAssetId(target, remoteId);
      listed.set(localId, thumbnail);
      return localId;
    },

    /** False for any other file. */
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
