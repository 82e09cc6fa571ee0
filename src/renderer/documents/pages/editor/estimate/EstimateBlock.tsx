import { createReactBlockSpec } from '@blocknote/react';
import { useEffect, useRef, useState } from 'react';
import { computeEstimateTotals, type EstimateTotals } from '../../../../../shared/pages/estimateAmounts.ts';
import {
  createEstimateData,
  DEFAULT_PAGE_ESTIMATE_DESIGN,
  type EstimateBusinessProfile,
  type EstimateDocument,
  type EstimateRecipient,
  isUninitializedEstimateData,
  normalizeEstimateData,
  normalizePageEstimateDesign,
  PAGE_ESTIMATE_TYPE,
  type PageEstimateDesign,
  serializeEstimateData,
  todayIsoDate,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { invokeMain } from '../../../../bridge/index.ts';
import { EstimateBar } from './EstimateBar.tsx';
import { EstimateSheet } from './EstimateSheet.tsx';
import { writeEstimateField } from './estimateFields.ts';
import { rememberRecipient } from './recentRecipients.ts';

export interface EstimateCell {
  row: number;
  column: 'd' | 'q' | 'u' | 'p' | 'a';
}

/** The data and functions that all designs of the sheet use. */
export interface EstimateSheetModel {
  /** True if it can be edited. */
  live: boolean;
  data: EstimateDocument;
  totals: EstimateTotals;
  /** The field that has the focus. It shows the raw input instead of the formatted value. */
  editingKey: string | null;
  styleTarget: EstimateCell | null;
  startEdit(key: string): void;
  endEdit(): void;
  writeField(key: string, value: string): void;
  change(data: EstimateDocument): void;
  /** Changes the current data, which can be newer than `data` if the new values had to be loaded. */
  fillIn(values: Partial<EstimateDocument>): void;
  selectCell(cell: EstimateCell): void;
  pickRecipient(recipient: EstimateRecipient): void;
}

export const estimateBlock = createReactBlockSpec(
  {
    type: PAGE_ESTIMATE_TYPE,
    propSchema: { design: { default: DEFAULT_PAGE_ESTIMATE_DESIGN as string }, data: { default: '' } },
    content: 'none',
  },
  {
    render({ block, editor }) {
      const { design, data } = block.props;
      if (!editor.isEditable) return <EstimateBlockStaticView design={design} data={data} />;
      const write = (props: { design?: PageEstimateDesign; data?: string }) => editor.updateBlock(block, { props });
      return <LiveEstimate design={normalizePageEstimateDesign(design)} data={data} write={write} />;
    },
  },
);

interface EstimateProps {
  design: string;
  data: string;
}

export function EstimateBlockStaticView({ design, data: text }: EstimateProps) {
  const data = normalizeEstimateData(text);
  const model = { live: false, data, totals: totalsOf(data), editingKey: null, styleTarget: null, ...INERT };
  return <EstimateSheet design={normalizePageEstimateDesign(design)} model={model} />;
}

function LiveEstimate({
  design,
  data: text,
  write,
}: {
  design: PageEstimateDesign;
  data: string;
  write: (props: { design?: PageEstimateDesign; data?: string }) => void;
}) {
  const [editingKey, setEditingKey] = useState<string | null>(null);
  const [styleTarget, setStyleTarget] = useState<EstimateCell | null>(null);
  const isNew = isUninitializedEstimateData(text);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `write` is a new function in each render
  useEffect(() => {
    if (!isNew) return;
    let isWanted = true;
    const fill = (supplier: EstimateBusinessProfile | null) => {
      if (isWanted) write({ data: serializeEstimateData(createEstimateData({ supplier, today: todayIsoDate() })) });
    };
    invokeMain('pages:get-business-profile').then(
      (answer) => fill(answer.success ? answer.profile : null),
      () => fill(null),
    );
    return () => {
      isWanted = false;
    };
  }, [isNew]);

  const data = normalizeEstimateData(text);
  const latest = useRef(data);
  latest.current = data;
  const change = (next: EstimateDocument) => write({ data: serializeEstimateData(next) });
  const model: EstimateSheetModel = {
    live: !isNew,
    data,
    totals: totalsOf(data),
    editingKey,
    styleTarget,
    startEdit: setEditingKey,
    endEdit() {
      if (editingKey?.startsWith('recipient.')) rememberRecipient(data.recipient);
      setEditingKey(null);
    },
    writeField: (key, value) => change(writeEstimateField(data, key, value)),
    change,
    fillIn: (values) => change({ ...latest.current, ...values }),
    selectCell: setStyleTarget,
    pickRecipient: (recipient) => change({ ...data, recipient }),
  };
  return (
    <EstimateSheet design={design} model={model}>
      <EstimateBar design={design} model={model} onDesign={(next) => write({ design: next })} />
    </EstimateSheet>
  );
}

function totalsOf({ items, vat }: EstimateDocument): EstimateTotals {
  return computeEstimateTotals(items, { vat });
}

const nothing = () => {};
const INERT = {
  startEdit: nothing,
  endEdit: nothing,
  writeField: nothing,
  change: nothing,
  fillIn: nothing,
  selectCell: nothing,
  pickRecipient: nothing,
};
