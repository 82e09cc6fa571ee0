import { type ChangeEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { cleanEstimateQuantityText } from '../../../../../shared/pages/estimateFields.ts';
import {
  formatEstimateDate,
  formatEstimateQuantity,
  formatEstimateRegNo,
  groupEstimateKrwDigits,
} from '../../../../../shared/pages/estimateTexts.ts';
import { cleanIsoDate } from '../../../../../shared/pages/pageEstimateContract.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import styles from './EstimateSheet.module.css';
import { maxLengthOfEstimateField, readEstimateField } from './estimateFields.ts';

export interface FieldProps {
  model: EstimateSheetModel;
  /** The key of the field, as for `parseEstimateFieldKey`. */
  name: string;
  label: string;
  multiline?: boolean;
  onFocus?: () => void;
}

/** A field of the sheet. It is plain text until it is edited. */
export function Field({ model, name, label, multiline = false, onFocus }: FieldProps) {
  const value = readEstimateField(model.data, name);
  const kind = kindOf(name);
  const isWritten = model.editingKey === name;
  const [typed, setTyped] = useState('');
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  /**
   * The distance of the cursor from the end of the text. Formatting adds commas before the cursor, which must not move
   * it.
   */
  const caret = useRef<number | null>(null);
  useLayoutEffect(() => {
    const { current } = field;
    if (!current || caret.current === null) return;
    const place = Math.max(0, current.value.length - caret.current);
    current.setSelectionRange(place, place);
    caret.current = null;
  });

  if (!model.live) return <span className={styles.value}>{SHOWN[kind](value)}</span>;
  const shared = {
    ref: field,
    className: styles.field,
    'aria-label': label,
    placeholder: label,
    maxLength: maxLengthOfEstimateField(name),
    value: isWritten ? typed : SHOWN[kind](value),
    onFocus() {
      setTyped(TYPED[kind](value));
      model.startEdit(name);
      onFocus?.();
    },
    onBlur: () => model.endEdit(),
    onChange({ target, nativeEvent }: ChangeEvent<HTMLInputElement & HTMLTextAreaElement>) {
      if (kind === 'price') caret.current = target.value.length - (target.selectionStart ?? 0);
      const isPasted = (nativeEvent as InputEvent).inputType === 'insertFromPaste';
      // Prices are whole won. "1,200.00" from a spreadsheet would otherwise become 120,000.
      const text = kind === 'price' && isPasted ? target.value.replace(/\.\d+/, '') : target.value;
      setTyped(TYPED[kind](text));
      model.writeField(name, kind === 'date' ? isoDateOf(text) : text);
    },
  };
  if (multiline) return <textarea {...shared} rows={Math.max(2, value.split('\n').length)} />;
  return <input {...shared} data-numeric={kind === 'price' || kind === 'quantity' || undefined} />;
}

/** Two fields on one line, with a dot between them unless one is empty. */
export function EstimateFieldPair({
  model,
  first,
  second,
}: {
  model: EstimateSheetModel;
  first: { name: string; label: string; prefix?: string };
  second: { name: string; label: string; prefix?: string };
}) {
  const isFilled = ({ name }: { name: string }) => readEstimateField(model.data, name) !== '';
  const shown = [first, second].filter((field) => model.live || isFilled(field));
  const isPair = shown.length === 2;
  const part = (field: typeof first, before: ReactNode, after: ReactNode) => (
    <span key={field.name} className={styles.part} data-empty={!isFilled(field) || undefined}>
      {before}
      {field.prefix}
      <Field model={model} name={field.name} label={field.label} />
      {after}
    </span>
  );
  const isWithFirst = isPair && !isFilled(first);
  return (
    <span className={styles.pair}>
      {shown.map((field) =>
        field === first
          ? part(field, null, isWithFirst && SEPARATOR)
          : part(field, isPair && !isWithFirst && SEPARATOR, null),
      )}
    </span>
  );
}

const SEPARATOR = ' · ';

type FieldKind = 'text' | 'date' | 'regNo' | 'quantity' | 'price';

function kindOf(name: string): FieldKind {
  if (name === 'issuedOn' || name === 'validUntil') return 'date';
  if (name.endsWith('.regNo')) return 'regNo';
  if (/^items\.\d+\.q$/.test(name)) return 'quantity';
  return /^items\.\d+\.p$/.test(name) ? 'price' : 'text';
}

/** Formats the values of fields that are not being edited. */
const SHOWN: Readonly<Record<FieldKind, (value: string) => string>> = {
  text: (value) => value,
  date: (value) => formatEstimateDate(value, 'dot'),
  regNo: formatEstimateRegNo,
  quantity: formatEstimateQuantity,
  price: groupEstimateKrwDigits,
};

/** Formats the values of fields that are being edited. */
const TYPED: Readonly<Record<FieldKind, (value: string) => string>> = {
  text: (value) => value,
  date: (value) => value.replaceAll('-', '. '),
  regNo: (value) => value.replace(/[^\d-]/g, '').slice(0, 12),
  quantity: cleanEstimateQuantityText,
  price: groupEstimateKrwDigits,
};

/** Accepts common date formats: 2026-1-5, 2026. 1. 5. or 20260105. */
export function isoDateOf(written: string): string {
  const [, year, month = '', day = ''] = /^\s*(\d{4})\D*(\d{1,2})\D*(\d{1,2})\D*$/.exec(written) ?? [];
  return year ? cleanIsoDate(`${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`) : '';
}
