import { createReactBlockSpec } from '@blocknote/react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { textToLines } from '../../../../../shared/board/table/tableTransfer.ts';
import {
  computeEstimateTotals,
  type EstimateTotals,
  isEstimateEmptyRow,
  withoutEmptyRows,
} from '../../../../../shared/pages/estimateAmounts.ts';
import {
  createEmptyEstimateItem,
  createEstimateData,
  DEFAULT_PAGE_ESTIMATE_DESIGN,
  ESTIMATE_ITEM_MAX,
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
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import { pages } from '../../state/index.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { readBusinessProfile } from './businessProfile.ts';
import { EstimateBar } from './EstimateBar.tsx';
import { EstimateSheet } from './EstimateSheet.tsx';
import { changeRowOfField, parseEstimateFieldKey, readEstimateField, writeEstimateField } from './estimateFields.ts';
import { createEstimateHistory, type EstimateHistory } from './estimateHistory.ts';
import { insertEstimateRow } from './estimateRows.ts';
import { kindOfField } from './fieldText.ts';
import { type CopiedContent, readCopied } from './pastedTable/copiedCells.ts';
import { PasteBesideDialog, type PasteBesideDialogProps } from './pastedTable/PasteBesideDialog.tsx';
import { PasteDialog, type PasteDialogProps } from './pastedTable/PasteDialog.tsx';
import { PasteEstimateDialog, type PasteEstimateDialogProps } from './pastedTable/PasteEstimateDialog.tsx';
import { canPasteBeside, hasNames, hasPrice, isPriceColumn } from './pastedTable/pastedFields.ts';
import { insertItems, listNames, listSameItems } from './pastedTable/pasteRows.ts';
import type { Lines } from './pastedTable/tableItems.ts';
import { rememberRecipient } from './recentRecipients.ts';
import { completeQuantity, type TypedValue } from './typedItem.ts';
import { useEstimateFocus } from './useEstimateFocus.ts';
import { usePasteBesideFields } from './usePasteBesideFields.ts';
import { useRowIds } from './useRowIds.ts';

export interface EstimateCell {
  rowId: number;
  column: 'd' | 'q' | 'u' | 'p' | 'a';
}

/** The data and functions that all designs of the sheet use. */
export interface EstimateSheetModel {
  /** True if it can be edited. */
  live: boolean;
  data: EstimateDocument;
  /** Numbers that stay with their items while rows are added above them. */
  rowIds: readonly number[];
  totals: EstimateTotals;
  /** The field that has the focus. It shows the raw input instead of the formatted value. */
  editingKey: string | null;
  styleTarget: EstimateCell | null;
  startEdit(key: string): void;
  /** `typed` is null if the user hasn't typed anything that can be understood. */
  endEdit(typed: TypedValue | null): void;
  writeField(key: string, value: string): void;
  change(data: EstimateDocument): void;
  /** Changes the current data, which can be newer than `data` if the new values had to be loaded. */
  fillIn(values: Partial<EstimateDocument>): void;
  /** Inserts an empty row at this position and moves the cursor there. */
  insertRow(row: number): void;
  /** Deletes the row and moves the cursor to the one that takes its place. */
  removeRow(row: number): void;
  /**
   * Pastes spreadsheet cells, lines of text, or items of another estimate into the rows. Opens a dialog if the user has to choose
   * something. Returns false if the text should be pasted into the focused field instead.
   */
  pasteCells(key: string, copied: CopiedContent): boolean;
  /** Moves the cursor to the next field. Below the last price, this adds a row. */
  leaveField(key: string): void;
  /** Moves the cursor to the same column in the row above (-1) or below (1). Returns false at the first and last row. */
  leaveRow(key: string, direction: -1 | 1): boolean;
  focusField(key: string): void;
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
      const history = createEstimateHistory(editor as unknown as PageEditorCore, block.id);
      return <LiveEstimate design={normalizePageEstimateDesign(design)} data={data} history={history} />;
    },
    // For other programs, such as Excel and email. They would ignore the values of text fields, and show the buttons.
    toExternalHTML: ({ block }) => <EstimateBlockStaticView {...block.props} isCopy />,
  },
);

/** The editor numbers its own compositions from 1, so count down. -1 means "none". */
let lastTyping = -1;

interface EstimateProps {
  design: string;
  data: string;
  isCopy?: boolean;
}

export function EstimateBlockStaticView({ design, data: text, isCopy }: EstimateProps) {
  const stored = normalizeEstimateData(text);
  const data = { ...stored, items: withoutEmptyRows(stored.items) };
  const rowIds = data.items.map((_, row) => row);
  const model = { live: false, data, rowIds, totals: totalsOf(data), editingKey: null, styleTarget: null, ...INERT };
  return <EstimateSheet design={normalizePageEstimateDesign(design)} model={model} isCopy={isCopy} />;
}

function LiveEstimate({
  design,
  data: text,
  history,
}: {
  design: PageEstimateDesign;
  data: string;
  history: EstimateHistory;
}) {
  const data = useMemo(() => normalizeEstimateData(text), [text]);
  const rowIds = useRowIds(data.items);
  /** The key of the field with the focus, with the id of its row instead of the place. */
  const [editedField, setEditedField] = useState<string | null>(null);
  const editingKey = editedField && changeRowOfField(editedField, (id) => rowIds.indexOf(id));
  const [styleTarget, setStyleTarget] = useState<EstimateCell | null>(null);
  /** The copied table of which the user chooses the rows. */
  const [paste, setPaste] = useState<Omit<PasteDialogProps, PastingProps> | null>(null);
  /** The copied columns of which the user checks that they are beside the right items. */
  const [pasteBeside, setPasteBeside] = useState<Omit<PasteBesideDialogProps, PastingProps> | null>(null);
  /** The items of another estimate, about which the user has to answer a question. */
  const [pasteEstimate, setPasteEstimate] = useState<Omit<PasteEstimateDialogProps, PastingProps> | null>(null);
  const isPasting = Boolean(paste || pasteBeside || pasteEstimate);
  useEffect(() => {
    if (!isPasting) return;
    // The edit lease ends after a pause. Without renewing it for each choice, a colleague could start to edit, and the dialog
    // would close with everything chosen in it.
    const renewLease = () => void pages.detail.edit();
    renewLease();
    document.addEventListener('click', renewLease, { capture: true });
    return () => document.removeEventListener('click', renewLease, { capture: true });
  }, [isPasting]);
  const isNew = isUninitializedEstimateData(text);
  const typing = useRef(lastTyping);
  const { frame, focusField, focusNext, focusRow } = useEstimateFocus(history);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `history` is new in each render
  useEffect(() => {
    if (!isNew) return;
    let isWanted = true;
    const fill = (supplier: EstimateBusinessProfile | null) => {
      if (!isWanted) return;
      history.begin(serializeEstimateData(createEstimateData({ supplier, today: todayIsoDate() })));
      // The cursor is in the line below, where the user would otherwise write the name of the client.
      if (document.activeElement?.matches('.bn-editor')) focusField('recipient.name');
    };
    void readBusinessProfile().then(fill);
    return () => {
      isWanted = false;
    };
  }, [isNew]);

  const latest = useRef(data);
  latest.current = data;
  const recipientEdit = useRef({ previous: '', hasTyped: false });
  const beginStep = () => {
    lastTyping -= 1;
    typing.current = lastTyping;
  };
  const write: EstimateHistory['write'] = (props, step) => {
    history.write(props, step);
    // What the user types next must not be undone together with what was typed before this change.
    if (step === null) beginStep();
  };
  const change = (next: EstimateDocument) => write({ data: serializeEstimateData(next) }, null);
  const changeAndContinue = (next: EstimateDocument, nextField: string) => {
    change(next);
    focusField(nextField);
  };
  const pasteNames = (row: number, names: readonly string[]) => {
    const items = names.map((d) => ({ ...createEmptyEstimateItem(), d }));
    const { data: next, shortened, skippedRows: count } = insertItems(data, row, items);
    change(next);
    if (editingKey) focusField(editingKey); // Another item may have replaced the one with the cursor.
    const notices = [
      count > 0 && i18n.t('estimate:paste.full', { count, max: ESTIMATE_ITEM_MAX }),
      shortened.length > 0 && i18n.t('estimate:paste.shortened', { names: listNames(shortened) }),
      names.some(hasPrice) && i18n.t('estimate:paste.pricesInNames'),
    ].filter(Boolean);
    if (notices.length > 0) warn(notices.join('\n'));
  };
  const model: EstimateSheetModel = {
    live: !isNew,
    data,
    rowIds,
    totals: totalsOf(data),
    editingKey,
    styleTarget,
    startEdit(key) {
      beginStep();
      // The user may empty the name and look up the next one in another window, so that the field loses the focus.
      recipientEdit.current = { previous: data.recipient.name || recipientEdit.current.previous, hasTyped: false };
      setEditedField(changeRowOfField(key, (row) => rowIds[row] ?? row));
    },
    endEdit(typed) {
      const [section, field = ''] = editingKey?.split('.') ?? [];
      const { previous, hasTyped } = recipientEdit.current;
      if (section === 'recipient') rememberRecipient(data.recipient, { previous, typed: hasTyped ? field : null });
      setEditedField(null);
      const place = parseEstimateFieldKey(editingKey ?? '');
      if (typed === null || place?.section !== 'items') return;
      const next = completeQuantity(data, place, typed);
      if (next !== data) write({ data: serializeEstimateData(next) }, typing.current);
    },
    writeField(key, value) {
      recipientEdit.current.hasTyped = true;
      write({ data: serializeEstimateData(writeEstimateField(data, key, value)) }, typing.current);
    },
    change,
    fillIn: (values) => change({ ...latest.current, ...values }),
    insertRow(row) {
      change(insertEstimateRow(data, row));
      focusField(`items.${row}.d`);
    },
    removeRow(row) {
      change({ ...data, items: data.items.toSpliced(row, 1) });
      focusField(`items.${Math.min(row, data.items.length - 2)}.d`);
    },
    pasteCells(key, copied) {
      const place = parseEstimateFieldKey(key);
      if (place?.section !== 'items') return false;
      const { besideEstimate } = copied;
      if (copied.items) {
        const { data: next, nextField, skippedRows } = insertItems(data, place.row, copied.items);
        const hasSameVat = copied.hasVat === data.vat && (data.vat || data.items.every(isEstimateEmptyRow));
        const hasSameItems = listSameItems(data.items, copied.items).length > 0;
        const isClear = hasSameVat && !hasSameItems && skippedRows === 0 && besideEstimate.length === 0;
        if (isClear) changeAndContinue(next, nextField);
        else {
          const { items: copiedItems, hasVat: hasCopiedVat } = copied;
          setPasteEstimate({ copiedItems, hasCopiedVat, besideEstimate, row: place.row });
        }
        return true;
      }
      const copiedLines = textToLines(copied.text);
      const texts = copiedLines.flat();
      // Spreadsheets write quotes around a single cell with several lines.
      if (texts.length < 2 && !texts[0]?.includes('\n')) {
        if (place.field === 'd' && texts.some(hasPrice)) warn(i18n.t('estimate:paste.pricesInNames'));
        return false;
      }
      // Empty cells would add a step that undoes nothing.
      if (!texts.some((text) => text.trim())) return true;
      const isText = !copied.isTable && copiedLines.every(({ length }) => length < 2);
      if (isText && kindOfField(key) === 'text' && readEstimateField(data, key).trim()) {
        if (texts.some(hasPrice)) warn(i18n.t('estimate:paste.pricesInNames'));
        return false;
      }
      // In a column of numbers, an empty line is an item without a number.
      const lines = isText && place.field === 'd' ? withoutSpacing(copiedLines) : copiedLines;
      const cells = { copied: lines, marks: copied.marks, row: place.row };
      if (hasNames(lines, place.field)) setPaste(cells);
      else if (place.field === 'd' && isEstimateEmptyRow(data.items[place.row])) pasteNames(place.row, lines.flat());
      else if (canPasteBeside(lines, place.field)) setPasteBeside({ ...cells, field: place.field });
      else warn(i18n.t('estimate:paste.refused', { label: i18n.t(`estimate:columns.${place.field}`) }));
      return true;
    },
    leaveField(key) {
      const last = data.items.length - 1;
      const canAdd = last + 1 < ESTIMATE_ITEM_MAX && !isEstimateEmptyRow(data.items[last]);
      if (key === `items.${last}.p` && canAdd) model.insertRow(last + 1);
      else focusNext(key);
    },
    leaveRow: focusRow,
    focusField,
    selectCell: setStyleTarget,
    pickRecipient(recipient) {
      change({ ...data, recipient });
      focusField('recipient.name'); // The list disappears, and Ctrl+Z needs the focus in the estimate.
    },
  };
  usePasteBesideFields(frame, (transfer) => {
    const row = endOfItems(data);
    const key = `items.${row}.d`;
    const copied = readCopied(transfer, key);
    const text = copied.text.trim();
    if (!text) return;
    // After a click on an amount, a column of amounts would become names.
    if (isPriceColumn(textToLines(copied.text))) return warn(i18n.t('estimate:paste.amounts'));
    if (!model.pasteCells(key, copied)) pasteNames(row, [text]);
  });
  const closeDialog = () => {
    setPaste(null);
    setPasteBeside(null);
    setPasteEstimate(null);
  };
  const pasting: Pick<PasteDialogProps, PastingProps> = {
    data,
    onPaste(next, nextField) {
      closeDialog();
      changeAndContinue(next, nextField);
    },
    onClose: closeDialog,
  };
  return (
    <EstimateSheet design={design} model={model} frame={frame}>
      <EstimateBar design={design} model={model} onDesign={(next) => write({ design: next }, null)} />
      {paste && <PasteDialog {...paste} {...pasting} />}
      {pasteBeside && <PasteBesideDialog {...pasteBeside} {...pasting} />}
      {pasteEstimate && <PasteEstimateDialog {...pasteEstimate} {...pasting} />}
    </EstimateSheet>
  );
}

/** What the dialogs for copied items have in common. */
type PastingProps = 'data' | 'onPaste' | 'onClose';

/** Returns the first of the empty rows below the items. */
const endOfItems = ({ items }: EstimateDocument): number =>
  items.findLastIndex((item) => !isEstimateEmptyRow(item)) + 1;

/** Removes the empty lines of a text that has one between all paragraphs. */
function withoutSpacing(lines: Lines): Lines {
  const filled = lines.filter(([text]) => text?.trim());
  const isSpaced = lines.every(([text], line) => !text?.trim() || !lines[line + 1]?.[0]?.trim());
  return isSpaced ? filled : lines;
}

function warn(message: string): void {
  addToast({ type: 'warning', message, replaceKey: 'estimate-paste' });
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
  insertRow: nothing,
  removeRow: nothing,
  pasteCells: () => false,
  leaveField: nothing,
  leaveRow: () => false,
  focusField: nothing,
  selectCell: nothing,
  pickRecipient: nothing,
};
