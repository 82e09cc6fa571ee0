/** The record of an AI run that an open document has sent: what it was made from, and where its result goes. */
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Point, Size } from '../../../shared/board/model.ts';
import { type ImageDocument, walkLayers } from '../../../shared/imageEditor/imageDocument.ts';
import { listOf, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { rectOf, sizeOf } from './imageEditSettings.ts';

/** What was sent. */
export interface EditorRun extends Size {
  userId?: string;
  tool: string;
  /** The layer, or null for the whole picture. */
  sourceId: string | null;
  /** Where the source is in the document. */
  box: Rect;
  sourceless?: boolean;
  optionLabel?: string | null;
  whole?: boolean;
  ownSource?: boolean;
}

/** How the result is placed. */
export interface Placement {
  at?: Point & Partial<Size>;
  /** The result has a size of its own. */
  ownSize?: boolean;
  /** The layer that it was made from stays visible. */
  keepSource?: boolean;
  video?: boolean;
  mime?: string;
  change?: PlainRecord;
}

export type PlacementRecord = Omit<Placement, 'mime' | 'change'> & { mime?: string; change?: PlainRecord };

export interface SentRunRecord extends Size {
  jobId: string;
  userId?: string;
  tool: string;
  sourceId: string | null;
  box: Rect;
  sourceless: boolean;
  optionLabel: string | null;
  whole?: true;
  notOwnSource?: true;
  place: PlacementRecord;
  sentAt: string;
}

const JOB_ID = /^[\w-]{8,80}$/;
const LONGEST_USER_ID = 200;
const LONGEST_MIME = 60;
/** They only matter until the request is sent. */
const UNSAVED_CHANGES = ['team', 'keepMask'];

/** Null for a job id that no server gives. */
export function buildSentRunRecord(
  run: EditorRun,
  jobId: string,
  placement: Placement | null,
  now: () => Date = () => new Date(),
): SentRunRecord | null {
  if (!JOB_ID.test(jobId)) return null;
  const { userId, tool, sourceId, width, height, box, sourceless, optionLabel, whole, ownSource } = run;
  return {
    jobId,
    ...(userId && { userId: userId.slice(0, LONGEST_USER_ID) }),
    ...{ tool, sourceId, width, height },
    box: { x: box.x, y: box.y, width: box.width, height: box.height },
    sourceless: sourceless === true,
    optionLabel: optionLabel ?? null,
    ...(whole && { whole: true as const }),
    ...(ownSource === false && { notOwnSource: true as const }),
    place: buildPlacementRecord(placement),
    sentAt: now().toISOString(),
  };
}

export function buildPlacementRecord(placement: Placement | null): PlacementRecord {
  if (!placement) return {};
  const { at, ownSize, keepSource, video, mime, change } = placement;
  const size = at?.width ? { width: at.width, height: at.height ?? 0 } : {};
  const saved = Object.entries(change ?? {}).filter(([name]) => !UNSAVED_CHANGES.includes(name));
  return {
    ...(at && { at: { x: at.x, y: at.y, ...size } }),
    ...(ownSize && { ownSize }),
    ...(keepSource && { keepSource }),
    ...(video && { video }),
    ...(mime && { mime: mime.slice(0, LONGEST_MIME) }),
    ...(change && { change: Object.fromEntries(saved) }),
  };
}

/** Saved with the run on this computer. */
export type DocumentTarget = { docId: string; run: PlainRecord; place: PlainRecord };

export interface DocumentRun {
  docId: string;
  run: Omit<EditorRun, 'userId'>;
  place: PlacementRecord;
}

/** Null for what this release cannot read. */
export function readDocumentTarget(target: PlainRecord): DocumentRun | null {
  const { docId, run, place } = target;
  const { tool, sourceId, box, ...flags } = recordOf(run);
  const [size, area] = [sizeOf(run), rectOf(box)];
  if (!textOf(docId) || !textOf(tool) || !size || !area) return null;
  const { at, ownSize, keepSource, change } = recordOf(place);
  const { x, y } = recordOf(at);
  return {
    docId: textOf(docId),
    run: {
      ...size,
      ...{ tool: textOf(tool), sourceId: textOf(sourceId) || null, box: area },
      sourceless: flags.sourceless === true,
      whole: flags.whole === true,
    },
    place: {
      ...(at !== undefined && { at: { x: Number(x) || 0, y: Number(y) || 0, ...sizeOf(at) } }),
      ...(ownSize === true && { ownSize }),
      ...(keepSource === true && { keepSource }),
      ...(listOf(change).length === 0 && { change: recordOf(change) as PlainRecord }),
    },
  };
}

/** The result of the job is among the layers. */
export function hasResult({ layers }: ImageDocument, jobId: string): boolean {
  return walkLayers(layers).some((layer) => layer.type === 'raster' && layer.origin?.jobId === jobId);
}
