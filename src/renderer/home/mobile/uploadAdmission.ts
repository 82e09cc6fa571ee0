/** Checks which of the selected files a project can accept. */
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';

export interface UploadItem {
  id?: string;
  kind: string;
  /** The MIME type. */
  type: string;
  size: number;
  file?: Blob | null;
  /** The reason why the phone did not provide the file. */
  skipped?: string | null;
}

export type UploadState = 'ready' | 'too_large' | 'not_supported';

export interface UploadAdmission<Item> {
  ready: Item[];
  blocked: Record<Exclude<UploadState, 'ready'>, number>;
  states: ReadonlyMap<string, UploadState>;
}

const IMAGE_MAX_BYTES = 50 * 1024 ** 2;
/** By the kind of the project. A user's own projects accept no videos, because their server keeps only photos. */
const VIDEO_TYPES: Readonly<Record<string, readonly string[]>> = {
  shared: ['video/mp4', 'video/quicktime', 'video/webm'],
  team: ['video/mp4', 'video/quicktime'],
};

export const acceptsVideos = (targetKind: string) => VIDEO_TYPES[targetKind] !== undefined;

export function admitUploads<Item extends UploadItem>(
  items: readonly (Item | null | undefined)[],
  { excluded = new Set(), targetKind }: { excluded?: ReadonlySet<string>; targetKind: string },
): UploadAdmission<Item> {
  const admission = { ready: [] as Item[], blocked: { too_large: 0, not_supported: 0 } };
  const states = new Map<string, UploadState>();
  for (const item of items) {
    if (!item?.id) continue;
    const state = stateOf(item, targetKind);
    states.set(item.id, state);
    if (state !== 'ready') admission.blocked[state] += 1;
    else if (!excluded.has(item.id)) admission.ready.push(item);
  }
  return { ...admission, states };
}

function stateOf({ kind, type, size, file, skipped }: UploadItem, targetKind: string): UploadState {
  if (skipped === 'too_large') return 'too_large';
  if (skipped || !file) return 'not_supported';
  if (kind === 'image') return size > IMAGE_MAX_BYTES ? 'too_large' : 'ready';
  if (kind !== 'video' || !VIDEO_TYPES[targetKind]?.includes(type.toLowerCase())) return 'not_supported';
  // Images are made smaller, but videos are stored as they are.
  return size > MAX_ASSET_BYTES ? 'too_large' : 'ready';
}
