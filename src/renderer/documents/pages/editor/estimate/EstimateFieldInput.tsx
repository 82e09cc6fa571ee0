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
import { textToLines } from '../../../../../shared/board/table/tableTransfer.ts';
import { includesVat } from '../../../../../shared/office/vatRemarks.ts';
import { textOf } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import styles from './EstimateSheet.module.css';
import { maxLengthOfEstimateField, readEstimateField } from './estimateFields.ts';
import { editPriceText, FIELD_FORMATS, hasDecimalComma, kindOfField, losesDecimals } from './fieldText.ts';
import { readCopied } from './pastedTable/copiedCells.ts';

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
  // If the browser's text is replaced, for example by one with other commas, the cursor would jump to its end.
  useLayoutEffect(() => {
    if (typed?.caret != null) field.current?.setSelectionRange(typed.caret, typed.caret);
  }, [typed]);

  if (!model.live) return <span className={styles.value}>{format.show(value)}</span>;
  const isEdited = model.editingKey === name && typed !== null;
  const isRefused = isEdited && typed.isRefused;
  const editedText = typed?.value === value ? typed.text : format.edit(value);
  const shown = isEdited ? editedText : format.show(value);
  const hasTyped = isEdited && typed.value === value && shown !== format.edit(first.current);
  const refuse = (text: string) => {
    // In spreadsheets, a discount is often -1 × 50,000. Without its quantity, it would be added to the total.
    const isDiscount = kind === 'quantity' && /^\s*[-−]\s*\d/.test(text);
    const isPercentage = kind === 'quantity' && /^\d*\.\d+\s*[%％]$/.test(text.trim());
    let message = t('refused', { text, label });
    if (isDiscount) message = t('refusedDiscount');
    else if (isPercentage) message = t('refusedPercentage', { text });
    else if (kind === 'date') message = textOf('common:fields.refusedDate', { label });
    else if (kind === 'price' && includesVat(text)) message = t('refusedVat');
    addToast({ type: 'warning', message, replaceKey: 'estimate-field' });
  };
  const shared = {
    ref: field,
    className: styles.field,
    'data-field': name,
    'aria-label': label,
    // Don't warn about "1,25" while the user is typing 1,250.
    'aria-invalid': (isRefused && !(kind === 'price' && hasDecimalComma(shown))) || undefined,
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
      if (isRefused) refuse(shown);
      else if (isEdited && losesDecimals(kind, shown))
        addToast({ type: 'warning', message: t('numberCut'), replaceKey: 'estimate-field' });
      model.endEdit(hasTyped && !isRefused ? { text: shown, before: first.current } : null);
    },
    onChange({ target, nativeEvent }: ChangeEvent<TextInput>) {
      const { inputType, isComposing } = nativeEvent as InputEvent;
      const after = { text: target.value, caret: target.selectionStart ?? target.value.length };
      // Changing the text during a composition would end it.
      const { text, caret } = kind === 'price' && !isComposing ? editPriceText(shown, after, inputType) : after;
      // Pasted tables and undo change the value without leaving the field.
      if (typed?.value !== value) first.current = value;
      const read = format.read(text, name === 'validUntil' ? model.data.issuedOn : undefined);
      const next = read ?? first.current;
      setTyped({ text, value: next, isRefused: read === null, caret: isComposing ? null : caret });
      model.writeField(name, next);
    },
    onPaste(event: ClipboardEvent<TextInput>) {
      const plain = event.clipboardData.getData('text/plain');
      const copied = readCopied(event.clipboardData, name);
      const isTable = model.pasteCells(name, copied);
      const lines = textToLines(copied.text).map((line) => line.join('\t'));
      let text = plain;
      if (!multiline) text = inOneLine(lines.join('\n'));
      else if (copied.text !== plain) text = lines.join('\n');
      const isChanged = text !== plain;
      const isUnclear = !isTable && kind === 'price' && hasDecimalComma(text);
      if (isUnclear) refuse(text.trim());
      // A copied number replaces the old one, as in spreadsheets. Beside it, "704,000" would make "640,000" a price of billions.
      const isNumber = (kind === 'price' || kind === 'quantity') && Boolean(format.read(text));
      if (isNumber && !isTable) event.currentTarget.select();
      // The browser leaves out the rest without a message, for example the last terms of payment.
      const { value: before, selectionStart, selectionEnd, maxLength: max } = event.currentTarget;
      const room = max - before.length + ((selectionEnd ?? 0) - (selectionStart ?? 0));
      // A cell that is copied from a spreadsheet ends with a line break.
      if (!isTable && max > 0 && text.replaceAll('\r', '').trimEnd().length > room)
        addToast({ type: 'warning', message: t('textCut', { max }), replaceKey: 'estimate-field' });
      if (isTable || isUnclear || isChanged) event.preventDefault();
      // The browser would also paste the hidden cells, and the quotes that spreadsheets write around lines.
      if (isChanged && !isTable && !isUnclear) document.execCommand('insertText', false, text);
    },
    onKeyDown(event: KeyboardEvent<TextInput>) {
      const direction = rowDirectionOf(event);
      if (direction && name.startsWith('items.') && model.leaveRow(name, direction)) event.preventDefault();
      const isEnter = event.key === 'Enter' && !multiline && !event.nativeEvent.isComposing;
      // The last price has no next field, so that Tab would leave the table instead of adding a row.
      const isTabAfterPrice = event.key === 'Tab' && !event.shiftKey && kind === 'price';
      if (!isEnter && !isTabAfterPrice) return;
      event.preventDefault();
      model.leaveField(name);
    },
  };
  if (kind === 'text') return <textarea {...shared} rows={1} data-wraps={!multiline || undefined} />;
  return <input {...shared} data-numeric={kind === 'price' || kind === 'quantity' || undefined} />;
}

function inOneLine(text: string): string {
  const lines = text.split('\n');
  // Keep the spaces at the ends of a single line, which can separate it from the text in the field.
  if (lines.length === 1) return text;
  return lines
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ');
}

/** Returns null if the arrow key moves the cursor between the lines of a long text, as in every text field. */
function rowDirectionOf({ key, currentTarget, nativeEvent, ...event }: KeyboardEvent<TextInput>): -1 | 1 | null {
  // Measuring the field at every key would slow down typing.
  if (key !== 'ArrowUp' && key !== 'ArrowDown') return null;
  const isPlain = !(event.shiftKey || event.ctrlKey || event.altKey || event.metaKey || nativeEvent.isComposing);
  const { selectionStart, selectionEnd, value, scrollHeight } = currentTarget;
  const hasOneLine = scrollHeight < 2 * Number.parseFloat(getComputedStyle(currentTarget).lineHeight);
  if (key === 'ArrowUp' && isPlain && (hasOneLine || selectionStart === 0)) return -1;
  return key === 'ArrowDown' && isPlain && (hasOneLine || selectionEnd === value.length) ? 1 : null;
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
