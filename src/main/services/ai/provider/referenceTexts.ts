/** Describes to an image model what each additional image is for. */
import { firstPresent, type LooseRecord } from '../../../../shared/records/looseValues.ts';

/** `data` is base64, with or without a data URL prefix. */
export interface ProviderReference extends LooseRecord {
  data?: string | null;
  mime?: string | null;
  role?: string | null;
  label?: string | null;
  /** The number of the edit request that it belongs to, starting at 1. */
  requestIndex?: number | null;
  /** The surface to which a material is applied. */
  surfaceId?: string | null;
}

/**
 * Descriptions, contact sheet labels and the wording of the fallback prompt rely on this same
 * form. Change them together, or the model can no longer match a label to its image.
 */
export function getRequestImageLabel(requestIndex: number): string {
  return `request_${requestIndex}_ref`;
}

/**
 * `index` is the position in the list, starting at 0. It supplies the number in the generated
 * labels if the reference has no label or request number of its own.
 */
export function describeRenderReferenceImage(image: ProviderReference, index: number): string {
  const { role, label, requestIndex, surfaceId } = image;
  // A missing or zero request number falls back to the position, so the third image (index 2) is
  // taken to belong to request 3.
  const request = requestIndex || index + 1;
  // Names a request only if the reference states one. The number guessed from the position goes
  // into the label but not into this phrase.
  const forRequest = requestIndex ? ` for edit request ${requestIndex}` : '';
  switch (role) {
    case 'annotated-selection':
      return 'Attached image: annotated_source_regions. This is a user-drawn visual instruction overlay; use it only to understand requested edits, and never reproduce its strokes, text, labels, boxes, arrows, or colored marks in the output.';
    case 'manual-edit-mask':
      return `Attached image: ${label || `request_${request}_manual_edit_mask`}. Use as the manual user-drawn edit guide${forRequest}.`;
    case 'people-placement-mask':
      return `Attached image: ${label || `person_${index + 1}_placement_mask`}. Use as the individual placement mask for one inserted person or vehicle; never render the mask itself.`;
    case 'analysis-edit-mask':
      return `Attached image: ${label || `request_${request}_edit_mask`}. Use as the analysis edit guide${forRequest}.`;
    case 'request-reference':
      return `Attached image: ${getRequestImageLabel(request)}. Use only for edit request ${request}.`;
    case 'surface-reference': {
      const forSurface = surfaceId ? ` for the ${surfaceId} surface` : '';
      // Without a label, index 1 and surface 'floor' give `floor_ref_2`. Without a surface either,
      // it is `surface_ref_2`.
      return `Attached image: ${label || `${surfaceId || 'surface'}_ref_${index + 1}`}. Use as a Concept Generator material and style reference${forSurface}.`;
    }
    default:
      return `Attached image: ${label || `reference_${index + 1}`}. Use as supporting reference only when relevant.`;
  }
}

export function xmlEscape(value: unknown): string {
  // The ampersand must be replaced first. Otherwise the `&lt;` made from `<` would be escaped
  // again and become `&amp;lt;`.
  return String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}

const CELL = { width: 360, height: 300 };
const MOST_CELLS = 6;

/** Combines up to six references into one SVG image. Returns null for fewer than two. */
export function buildReferenceContactSheetDataUrl(refImages: readonly ProviderReference[]): string | null {
  // Filtering comes before the cut to six, so references without data take no cell away from
  // usable ones. The index used below therefore counts shown images, not positions in `refImages`.
  const shown = refImages.filter(({ data }) => data).slice(0, MOST_CELLS);
  if (shown.length < 2) return null;
  // Four images give three columns and two rows, so a sheet of 1080 by 600. Two images give two
  // columns and one row, 720 by 300.
  const columns = Math.min(3, shown.length);
  const [width, height] = [columns * CELL.width, Math.ceil(shown.length / columns) * CELL.height];
  const cells = shown.map((image, index) => {
    // Fills row by row. In three columns, index 4 lands in column 1 of row 1, at x 360 and y 300.
    const [x, y] = [(index % columns) * CELL.width, Math.floor(index / columns) * CELL.height];
    const data = String(image.data);
    // Rebuilds the data URL with the reference's own `mime`. Without a comma, `indexOf` returns -1
    // and the slice starts at 0, which keeps plain base64 whole.
    const address = `data:${image.mime || 'image/png'};base64,${data.slice(data.indexOf(',') + 1)}`;
    // Margins of 12 on both sides leave 336 of the 360 units. The label bar ends at y 36 and the
    // picture spans 42 to 288, so the two do not overlap.
    return [
      `<rect x="${x}" y="${y}" width="${CELL.width}" height="${CELL.height}" fill="#111827"/>`,
      `<image x="${x + 12}" y="${y + 42}" width="336" height="246" preserveAspectRatio="xMidYMid meet" href="${xmlEscape(address)}"/>`,
      `<rect x="${x + 12}" y="${y + 10}" width="336" height="26" rx="8" fill="rgba(0,0,0,0.78)"/>`,
      `<text x="${x + 24}" y="${y + 29}" font-family="Arial, sans-serif" font-size="15" font-weight="700" fill="#fff">${xmlEscape(cellLabelOf(image, index))}</text>`,
    ].join('');
  });
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"><rect width="${width}" height="${height}" fill="#030712"/>${cells.join('')}</svg>`;
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}

function cellLabelOf({ label, role, requestIndex }: ProviderReference, index: number): string {
  if (label) return label;
  return role === 'request-reference' ? getRequestImageLabel(requestIndex || index + 1) : `reference_${index + 1}`;
}

/** The references must be in the order in which their images are sent. */
export function buildFalGptImage2FallbackPrompt({
  prompt,
  refImages = [],
  contactSheet = false,
}: {
  prompt?: unknown;
  refImages?: readonly ProviderReference[];
  contactSheet?: boolean;
}): string {
  // With a contact sheet, the references are described as one second image, and `refImages` is not
  // read.
  const references = contactSheet
    ? [
        'Attached image 2: reference_contact_sheet. It contains labeled supporting references. Match labels to request text.',
      ]
    : refImages.map((image, index) => {
        // Removes the general opening because the numbered one on the next line replaces it.
        const description = describeRenderReferenceImage(image, index).replace(/^attached image:\s*/i, '');
        // Numbers start at 2 because image 1 is the source. The first reference has index 0 and
        // becomes image 2.
        return `Attached image ${index + 2}: ${description}`;
      });
  // The user's prompt comes last, after the images it may refer to. An empty prompt is filtered
  // out and leaves no blank paragraph.
  return [
    'Attached image 1: source_image. Use this as the base image.',
    ...references,
    'Respect request reference labels such as request_1_ref and request_2_ref. If a reference is ambiguous, prioritize the source image and explicit text instructions.',
    firstPresent(prompt),
  ]
    .filter(Boolean)
    .join('\n\n');
}
