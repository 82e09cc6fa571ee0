import type { BoardNode } from '../../../shared/board/model.ts';
import { textOf } from '../../../shared/records/looseValues.ts';

/** A web address and the metadata of its page. Unknown values are empty. */
export type LinkData = {
  url: string;
  label: string;
  description: string;
  siteName: string;
  previewAssetId: string;
};

export function linkOf({ data }: BoardNode): LinkData {
  return {
    url: textOf(data.url),
    label: textOf(data.label),
    description: textOf(data.description),
    siteName: textOf(data.siteName),
    previewAssetId: textOf(data.previewAssetId),
  };
}
