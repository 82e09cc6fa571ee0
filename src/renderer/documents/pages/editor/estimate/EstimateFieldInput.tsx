import {
  type ChangeEvent,
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { addToast } from '../../../../ui/index.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import styles from './EstimateSheet.module.css';
import { maxLengthOfEstimateField, readEstimateField } from './estimateFields.ts';
import { FIELD_FORMATS, kindOfField } from './fieldText.ts';
import { copiedLines } from './pasteCells.ts';

export interface FieldProps {
  model: EstimateSheetModel;
  /** The key of the field, as for `parseEstimateFieldKey`. */
  name: string;
  label: string;
  /** Allows line breaks of the user. Other long texts are also shown on several lines. */
  multiline?: boolean;
  onFocus?: () => void;
}

type TextInput = HTMLInputElement & HTMLTextAreaElement;

interface TypedText {
  text: string;
  /** The value that was stored for the text. If the field has another one, an undo or a new row has changed it. */
  value: string;
  isRefused: boolean;
  caret: number | null;
}

/** A field of the sheet. It is plain text until it is edited. */
export function Field({ model, name, label, multiline = false, onFocus }: FieldProps) {
  const { t } = useTranslation('estimate');
  const value = readEstimateField(model.data, name);
  const kind = kindOfField(name);
  const format = FIELD_FORMATS[kind];
  const [typed, setTyped] = useState<TypedText | null>(null);
  /** The value when the user began to edit. It comes back if the new text can't be understood. */
  const first = useRef('');
  const field = useRef<TextInput>(null);
  // The commas of a price are replaced while typing, which moves the cursor to the end.
  useLayoutEffect(() => {
    if (typed?.caret != null) field.current?.setSelectionRange(typed.caret, typed.caret);
  }, [typed]);

  if (!model.live) return <span className={styles.value}>{format.show(value)}</span>;
  const isEdited = model.editingKey === name && typed !== null;
  const isRefused = isEdited && typed.isRefused;
  const editedText = typed?.value === value ? typed.text : format.edit(value);
  const shown = isEdited ? editedText : format.show(value);
  const warn = (message: string) => addToast({ type: 'warning', message, replaceKey: 'estimate-field' });
  const shared = {
    ref: field,
    className: styles.field,
    'data-field': name,
    'aria-label': label,
    'aria-invalid': isRefused || undefined,
    placeholder: label,
    maxLength: maxLengthOfEstimateField(name),
    value: shown,
    onFocus() {
      first.current = value;
      setTyped({ text: format.edit(value), value, isRefused: false, caret: null });
      model.startEdit(name);
      onFocus?.();
    },
    onBlur() {
      if (isRefused) warn(t('refused', { text: shown, label }));
      model.endEdit();
    },
    onChange({ target }: ChangeEvent<TextInput>) {
      // Pasted tables and undo change the value without leaving the field.
      if (typed?.value !== value) first.current = value;
      const isPrice = kind === 'price' && /^-?[\d,]+$/.test(target.value);
      const read = format.read(isPrice ? target.value.replaceAll(',', '') : target.value);
      const next = read ?? first.current;
      // A price that is too long stays as it is. Otherwise, the next digits would be added to the previous price.
      const text = isPrice && read !== null ? format.edit(read) : target.value;
      const caret = isPrice ? caretIn(text, target.value.slice(0, target.selectionStart ?? undefined)) : null;
      setTyped({ text, value: next, isRefused: read === null, caret });
      model.writeField(name, next);
    },
    onPaste(event: ClipboardEvent<TextInput>) {
      const { value: before, selectionStart, selectionEnd, maxLength: max } = event.currentTarget;
      const lines = copiedLines(event.clipboardData);
      const isNumber = kind === 'quantity' || kind === 'price';
      const text = multiline ? event.clipboardData.getData('text/plain') : lines.flat().join(' ').replace(/\s+/g, ' ');
      if (!multiline) event.preventDefault();
      if (isNumber || (name.startsWith('items.') && lines.flat().length > 1)) return model.pasteCells(name, lines);
      // The browser would paste the hidden cells, too.
      if (!multiline) document.execCommand('insertText', false, text);
      // It also leaves out the rest without a message, for example the last terms of payment.
      const length = before.length - ((selectionEnd ?? 0) - (selectionStart ?? 0)) + text.length;
      if (max > 0 && length > max) warn(t('textCut', { max }));
    },
    onKeyDown(event: KeyboardEvent<TextInput>) {
      const isEnter = event.key === 'Enter' && !multiline && !event.nativeEvent.isComposing;
      // The last price has no next field, so that Tab would leave the table instead of adding a row.
      const isTabAfterPrice = event.key === 'Tab' && !event.shiftKey && kind === 'price';
      if (!isEnter && !isTabAfterPrice) return;
      event.preventDefault();
      model.leaveField(name);
    },
  };
  if (kind === 'text') return <textarea {...shared} rows={1} />;
  return <input {...shared} />;
}

/** Returns the place in a price behind the same digit as before, when the commas were different. */
function caretIn(price: string, before: string): number {
  const digits = before.replace(/[^\d-]/g, '').length;
  return new RegExp(`^(?:,?[\\d-]){0,${digits}}`).exec(price)?.[0].length ?? price.length;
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
