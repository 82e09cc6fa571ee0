/** The settings that are saved with an image edit, so that it can be repeated. Pictures are saved as asset ids. */
import {
  IMG_EDIT_MAX_EDIT_REQUESTS,
  IMG_EDIT_MAX_REFERENCE_IMAGES,
} from '../../../shared/ai/imageEditFeaturePolicy.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import { finiteNumberOf, listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { readRegionSettings } from '../../ai/regions/regionSettings.ts';
import type { Quality } from '../../ai/tools/quality.ts';
import type { Margins } from '../focusExtend/frame.ts';

export const IMAGE_EDIT_TOOL = 'imgEdit';
export const FOCUS_EXTEND_TOOL = 'focusExtend';

export type EditReference = { assetId: string; label: string };

export type EditRequest = {
  id: string;
  prompt: string;
  /** The id of a mask that is white where the picture may change. Empty if the request is for the whole picture. */
  maskAssetId: string;
  reference: EditReference | null;
};

export type ImageEditSettings = Quality & {
  requests: readonly EditRequest[];
  /** Pictures that serve as style references for the whole edit. */
  references: readonly EditReference[];
  /** The size of the picture that is sent. */
  width: number;
  height: number;
};

export type FocusExtendSettings = Quality & {
  mode: 'focus' | 'extend';
  prompt: string;
  /** The size of the whole source in pixels. */
  dimensions: Size;
  /** The part of the source that is redrawn. */
  sourceRect: Rect | null;
  margins: Margins | null;
  /** The id of a mask that is white where the subject is, in the size of the source. Empty if there is no subject. */
  subjectAssetId: string;
};

/** Reads saved settings. Fields that this version doesn't know are ignored. */
export function readImageEditSettings(settings: PlainRecord): ImageEditSettings {
  const { areas: _, wishes: __, domain: ___, ...common } = readRegionSettings(settings);
  return {
    ...common,
    references: common.references.slice(0, IMG_EDIT_MAX_REFERENCE_IMAGES),
    requests: listOf(settings.requests)
      .slice(0, IMG_EDIT_MAX_EDIT_REQUESTS)
      .map((value) => {
        const { id, prompt, maskAssetId, reference } = recordOf(value);
        const { assetId, label } = recordOf(reference);
        return {
          id: textOf(id) || crypto.randomUUID(),
          // The text is not trimmed, because the user may still be typing.
          prompt: typeof prompt === 'string' ? prompt : '',
          maskAssetId: textOf(maskAssetId),
          reference: textOf(assetId) ? { assetId: textOf(assetId), label: textOf(label) } : null,
        };
      }),
  };
}

export function readFocusExtendSettings(settings: PlainRecord): FocusExtendSettings {
  const { tier, size } = readRegionSettings(settings);
  const { mode, prompt, dimensions, sourceRect, margins } = settings;
  const side = (name: keyof Margins) => finiteNumberOf(recordOf(margins)[name]) ?? 0;
  return {
    tier,
    size,
    mode: mode === 'extend' ? 'extend' : 'focus',
    prompt: typeof prompt === 'string' ? prompt : '',
    dimensions: sizeOf(dimensions) ?? { width: 0, height: 0 },
    sourceRect: rectOf(sourceRect),
    subjectAssetId: textOf(settings.subjectAssetId),
    margins: margins ? { top: side('top'), right: side('right'), bottom: side('bottom'), left: side('left') } : null,
  };
}

export function sizeOf(value: unknown): Size | null {
  const [width, height] = [finiteNumberOf(recordOf(value).width), finiteNumberOf(recordOf(value).height)];
  return width && height && width > 0 && height > 0 ? { width, height } : null;
}

export function rectOf(value: unknown): Rect | null {
  const size = sizeOf(value);
  return size && { x: finiteNumberOf(recordOf(value).x) ?? 0, y: finiteNumberOf(recordOf(value).y) ?? 0, ...size };
}
