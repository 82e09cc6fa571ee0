/** Reads requests of the image-edit family: prompt, marked areas and size of the result. */

import { normalizeImageEditFeature } from '../../../src/shared/ai/imageEditFeaturePolicy.ts';
import {
  MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE,
  normalizeMaterialVisualizerOutputSize,
} from '../../../src/shared/ai/materialVisualizerOutputSizePolicy.ts';
import { STANDARD_ASPECT_RATIOS } from '../../../src/shared/ai/standardAspectGeometry.ts';
import { readFigureLook } from '../../../src/shared/drawing/figures.ts';
import {
  finiteNumberOf,
  firstPresent,
  isRecord,
  type LooseRecord,
  listOf,
  recordOf,
  textOf,
} from '../../../src/shared/records/looseValues.ts';
import type { Assignment, Cut, Padding, Rectangle } from './drawing/draw.ts';
import type { EditRequest } from './drawing/edits.ts';
import type { Size } from './drawing/pictures.ts';
import { hashOf } from './drawing/seededRandom.ts';
import { findLook, findRoomPart } from './drawing/words.ts';

/**
 * Turns the loosely typed body of a request and its loaded pictures into an `Assignment` for the
 * drawing code. `editAssignment` first tries `coverAssignment` and falls back to an ordinary edit,
 * whose style and changes come from `changesOf`. References and pictures are connected only by
 * name: `preparedReferences` numbers the references, and the bytes must be in `pictures` under the
 * same names. The small readers at the end return null for malformed sizes and rectangles, so bad
 * input leads to a default instead of an error. A missing source picture does throw.
 */
type Pictures = Readonly<Record<string, Uint8Array>>;

interface Reference {
  /**
   * Key of the picture's bytes in `Pictures`.
   */
  name: string;
  assetId: string;
  role: string;
  label: string;
  requestId: string;
  /** Counts from 1. */
  requestIndex: number | null;
}

const MASK_ROLES = ['manual-edit-mask', 'people-placement-mask', 'material-mask'];
/**
 * Includes "reference", the role that `preparedReferences` assigns when an image has none.
 */
const REFERENCE_ROLES = ['surface-reference', 'request-reference', 'preset-reference', 'global-reference', 'reference'];
/** Features that change the whole picture. */
const WHOLE_PICTURE = ['img2style', 'conceptToImage'];

/**
 * Entries that aren't records are dropped before numbering, so a picture, a null and another
 * picture become `reference-0` and `reference-1`. Code that loads the pictures must use these
 * names, because `editAssignment` calculates them again from the same body.
 */
export function preparedReferences(body: LooseRecord): Reference[] {
  return listOf(body.preparedReferenceImages)
    .filter(isRecord)
    .map((image, index) => ({
      name: `reference-${index}`,
      assetId: textOf(image.preparedReferenceAssetId),
      role: textOf(image.role) || 'reference',
      label: textOf(image.label),
      requestId: textOf(image.requestId),
      requestIndex: finiteNumberOf(image.requestIndex),
    }));
}

/**
 * The seed depends on the prompt and the job's id, so a job that is drawn again after a restart
 * starts from the same values.
 */
export function imagineAssignment(
  body: LooseRecord,
  references: Uint8Array[],
): Extract<Assignment, { kind: 'imagine' }> {
  const prompt = textOf(body.prompt);
  return {
    kind: 'imagine',
    prompt,
    size: sizeOfCreation(body),
    seed: hashOf(`${prompt}${textOf(body.jobId)}`),
    references,
  };
}

/**
 * A usable `imageSize` wins over the aspect ratio. An unknown label gives a square if the body has
 * a request policy, and 4:3 otherwise.
 */
function sizeOfCreation(body: LooseRecord): Size {
  const named = sizeIn(body.imageSize);
  if (named) return named;
  const label = textOf(recordOf(recordOf(body.requestPolicy).output).aspectRatio);
  const ratio =
    STANDARD_ASPECT_RATIOS.find((known) => known.label === label)?.ratio ?? (body.requestPolicy ? 1 : 4 / 3);
  // All aspect ratios get the same number of pixels as a square of 1024.
  return { width: Math.round(1024 * Math.sqrt(ratio)), height: Math.round(1024 / Math.sqrt(ratio)) };
}

export function editAssignment(body: LooseRecord, pictures: Pictures): Assignment {
  // The prepared picture may be a padded or cropped version of the source, so padding and cut are
  // read only when it is present.
  const source = pictures.prepared ?? pictures.source;
  if (!source) throw new Error('The source picture is missing.');
  const references = preparedReferences(body);
  return (
    coverAssignment(body, pictures, references) ?? {
      kind: 'edit',
      source,
      padding: pictures.prepared ? paddingOf(body) : null,
      cut: pictures.prepared ? cutOf(body, pictures.source) : null,
      size: resultSize(body),
      ...changesOf(body, pictures, references),
    }
  );
}

/**
 * The cases are checked from special to general: extending the picture, restyling all of it, then
 * single requests. The result is spread into the assignment, so its keys must match the fields
 * there.
 */
function changesOf(body: LooseRecord, pictures: Pictures, references: Reference[]) {
  const [policy, edit] = [recordOf(body.requestPolicy), recordOf(body.img2imgEdit)];
  // The picture stays unchanged. Only the space around it is filled.
  if (edit.focusExtendMode) return { style: '', styleReference: null, changes: [] };
  // Gives null both for a missing reference and for one whose bytes were not loaded.
  const pictureOf = (reference: Reference | undefined) => (reference && pictures[reference.name]) ?? null;
  const general = references.find(({ role }) => REFERENCE_ROLES.includes(role));
  const feature = normalizeImageEditFeature(body.feature);
  if (WHOLE_PICTURE.includes(feature)) {
    const preset = recordOf(policy.stylePreset ?? edit.stylePreset);
    const words = [
      policy.stylePresetLabel,
      edit.stylePresetLabel,
      preset.label,
      policy.stylePresetPromptText,
      preset.promptText,
    ];
    // Empty parts are left out: the label "Modern" and the prompt text "light oak" give "Modern,
    // light oak".
    const named = words.map(textOf).filter(Boolean).join(', ');
    // The prompt of a planned room only describes what the picture already shows.
    if (feature === 'conceptToImage') return { style: named || 'magazine', styleReference: null, changes: [] };
    const style = named || textOf(body.prompt) || 'modern';
    const wishes = textOf(edit.basePrompt);
    // The wishes become a change only if they name both a part of the room and a look. One without
    // the other leaves just the style.
    const changes = findRoomPart(wishes) && findLook(wishes) ? [{ words: wishes, mask: null, reference: null }] : [];
    return { style, styleReference: pictureOf(general), changes };
  }
  const masks = references.filter(({ role }) => MASK_ROLES.includes(role));
  const requests = listOf(edit.editRequests).filter(isRecord);
  const changes = requests.map((request, index): EditRequest => {
    // An id decides alone if the reference has one. Otherwise the index is compared, which counts
    // from 1: `requestIndex` 1 belongs to the first request.
    const isOwn = ({ requestId, requestIndex }: Reference) =>
      requestId ? requestId === request.id : requestIndex === index + 1;
    // True only if none of the references has an id or an index. Then masks are paired with
    // requests by position, and all requests share the first reference picture. A single numbered
    // reference turns this off for all of them.
    const isUnnumbered = references.every(({ requestId, requestIndex }) => !requestId && requestIndex === null);
    return {
      words: [request.prompt, request.text, request.label, request.targetLabel].map(textOf).filter(Boolean).join(', '),
      mask: pictureOf(masks.find(isOwn) ?? (isUnnumbered ? masks[index] : undefined)),
      figure: readFigureLook(request.figure),
      box: boxIn(recordOf(request.item).samBox_2d ?? recordOf(request.item).box_2d),
      reference: pictureOf(
        references.find((one) => REFERENCE_ROLES.includes(one.role) && (isOwn(one) || isUnnumbered)),
      ),
    };
  });
  // Used if there are no separate requests: the whole text applies to the first mask, or has no
  // mask if none was sent.
  const whole: EditRequest = {
    words: textOf(firstPresent(edit.basePrompt, body.prompt)),
    mask: pictureOf(masks[0]),
    reference: pictureOf(general),
  };
  if (changes.length === 0) return { style: '', styleReference: null, changes: [whole] };
  return { style: textOf(edit.basePrompt), styleReference: null, changes };
}

/**
 * Sides that aren't finite numbers are dropped before counting, so a box with one bad side has
 * three left and gives null. The order of the sides is not checked.
 */
function boxIn(value: unknown): number[] | null {
  const box = listOf(value).flatMap((side) => finiteNumberOf(side) ?? []);
  return box.length === 4 ? box : null;
}

/** The material visualizer sends the region as separate images. The result is the whole picture with the new region. */
function coverAssignment(body: LooseRecord, pictures: Pictures, references: Reference[]): Assignment | null {
  const region = recordOf(recordOf(recordOf(body.requestPolicy).materialVisualizer).clientRoi);
  const labelled = (...labels: string[]) => {
    // Labels are listed by priority.
    const found = labels.flatMap((label) => references.find((reference) => reference.label === label) ?? [])[0];
    return (found && pictures[found.name]) ?? null;
  };
  // A missing version becomes NaN, which is not at least 2, so such requests use the rectangle in
  // the coordinates of the source.
  const inOutput = region.compositionSpace === 'output' || Number(region.version) >= 2;
  const place = rectangleIn(inOutput ? region.outputRect : region.sourceRect);
  const mask = labelled(
    'material_visualizer_composite_mask_source_rect',
    'material_visualizer_mask_roi',
    'rough_location_hint',
  );
  const [preview, material] = [labelled('material_visualizer_preview_roi'), labelled('material_swatch')];
  // Either a preview or a material is enough. If another part is missing, null makes
  // `editAssignment` continue with an ordinary edit.
  if (!place || !mask || !(preview ?? material) || !pictures.source) return null;
  return {
    kind: 'cover',
    source: pictures.source,
    size: inOutput ? sizeIn(region.outputSize) : null,
    region: place,
    preview,
    material,
    mask,
    padding: paddingIn(region.providerInputPadding),
  };
}

/**
 * An exact output size wins. Otherwise only the long edge is set, from the first size label that
 * is present.
 */
function resultSize(body: LooseRecord): Size | { longEdge: number } {
  const policy = recordOf(body.requestPolicy);
  const label = firstPresent(body.requestedSize, body.resolution, recordOf(policy.output).size);
  return (
    sizeIn(policy.output) ?? {
      longEdge: MATERIAL_VISUALIZER_OUTPUT_LONG_EDGE[normalizeMaterialVisualizerOutputSize(label)],
    }
  );
}

/**
 * The padding record of the request policy takes precedence over the one of the provider input.
 */
function preparationOf(body: LooseRecord): LooseRecord {
  const { requestPolicy, providerInput } = body;
  return recordOf(
    firstPresent(recordOf(requestPolicy).providerInputPadding, recordOf(providerInput).providerInputPadding),
  );
}

/**
 * Here `original` is the source picture, while the assignment's `source` is the prepared one. The
 * cut is usable only with the picture, its size and the rectangle together.
 */
function cutOf(body: LooseRecord, original: Uint8Array | undefined): Cut | null {
  const transform = recordOf(preparationOf(body).providerInputTransform);
  const [originalSize, sourceCropRect] = [sizeIn(transform.originalSize), rectangleIn(transform.sourceCropRect)];
  return original && originalSize && sourceCropRect ? { original, originalSize, sourceCropRect } : null;
}

function paddingOf(body: LooseRecord): Padding | null {
  const record = preparationOf(body);
  // The record may hold the padding directly or nested under `source`.
  return paddingIn(record.source ?? record);
}

function paddingIn(value: unknown): Padding | null {
  const { canvasSize, cropRect } = recordOf(value);
  const [canvas, shown] = [sizeIn(canvasSize), rectangleIn(cropRect)];
  return canvas && shown && { canvasSize: canvas, cropRect: shown };
}

/**
 * A rectangle needs a usable size, but a missing position counts as 0. The position is not
 * rounded, unlike the size.
 */
function rectangleIn(value: unknown): Rectangle | null {
  const size = sizeIn(value);
  const { x, y } = recordOf(value);
  return size && { ...size, x: finiteNumberOf(x) ?? 0, y: finiteNumberOf(y) ?? 0 };
}

/**
 * In pixels. Larger sides are not reduced: 9000 × 500 counts as no size at all.
 */
const MAX_SIDE = 8000;

/**
 * The limits apply before rounding, so 0.6 is rejected although it would round to 1, and 1023.6
 * becomes 1024.
 */
function sizeIn(value: unknown): Size | null {
  const [width, height] = [finiteNumberOf(recordOf(value).width), finiteNumberOf(recordOf(value).height)];
  const isUsable = (side: number | null) => side !== null && side >= 1 && side <= MAX_SIDE;
  return width && height && isUsable(width) && isUsable(height)
    ? { width: Math.round(width), height: Math.round(height) }
    : null;
}
