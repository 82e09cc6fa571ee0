/** The fields that drawing documents add to the objects of the canvas library. They are stored with every object. */
import { FabricObject, type XY } from 'fabric';
import type { TableModel } from '../../../../shared/board/table/tableModel.ts';
import type { DrawingReviewItem } from '../../../../shared/drawing/reviewSummary.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';

export type ReviewStatus = DrawingReviewItem['status'];

export interface ReviewMark {
  id: string;
  number: number;
  status: ReviewStatus;
  memo: string;
  author: string;
  createdAt: string;
}

export type MeasureKind = 'length' | 'area' | 'count' | 'legend';

export interface MeasureMark {
  kind: MeasureKind;
  name: string;
  color: string;
  /** In the object's own coordinates. */
  points: XY[];
}

export interface MarkupFields {
  id?: string;
  sornTool?: string;
  sornShapeType?: string;
  sornRole?: string;
  sornLocked?: boolean;
  sornCompatibilityLocked?: boolean;
  sornMasterObject?: boolean;
  sornMasterBinding?: string;
  sornMasterPageNumberFormat?: string;
  /** A drawing aid, never stored. */
  sornDraft?: boolean;
  sornReview?: ReviewMark;
  sornStampKind?: string;
  /** Where a callout or a speech bubble points, in its own coordinates. */
  sornCalloutAnchor?: XY;
  /** The color of a mark that its status shows in another one. */
  sornMarkColor?: string;
  sornMarkScale?: number;
  sornReviewCloud?: { width: number; height: number; scale: number };
  sornMeasure?: MeasureMark;
  sornTable?: TableModel;
  sornTableUnsupported?: boolean;
  sornDrawingMediaId?: string;
  sornArrow?: { start: XY; end: XY };
  sornLine?: { start: XY; end: XY };
  sornArc?: { start: XY; control: XY; end: XY };
  /** Fields that the canvas does not use, such as the text of an imported page. */
  sornExtra?: LooseRecord;
  /** What an object was stored as that this release cannot draw. It is stored again as it was. */
  sornKept?: LooseRecord;
}

declare module 'fabric' {
  interface FabricObject extends MarkupFields {}
  interface FabricObjectProps extends MarkupFields {}
}

const STORED_FIELDS: readonly (keyof MarkupFields)[] = [
  'id',
  'sornTool',
  'sornShapeType',
  'sornRole',
  'sornLocked',
  'sornCompatibilityLocked',
  'sornMasterBinding',
  'sornMasterPageNumberFormat',
  'sornReview',
  'sornStampKind',
  'sornCalloutAnchor',
  'sornMarkColor',
  'sornMarkScale',
  'sornReviewCloud',
  'sornMeasure',
  'sornTable',
  'sornTableUnsupported',
  'sornDrawingMediaId',
  'sornArrow',
  'sornLine',
  'sornArc',
  'sornExtra',
  'sornKept',
];

FabricObject.customProperties = [...STORED_FIELDS];

const KNOWN_FIELDS = new Set<string>([...STORED_FIELDS, 'sornMasterObject', 'sornDraft']);

export function unusedFieldsOf(record: LooseRecord): LooseRecord | undefined {
  const unused = Object.entries(record).filter(([key]) => key.startsWith('sorn') && !KNOWN_FIELDS.has(key));
  return unused.length ? Object.fromEntries(unused) : undefined;
}

export function newObjectId(): string {
  return `markup_${crypto.randomUUID().replaceAll('-', '')}`;
}
