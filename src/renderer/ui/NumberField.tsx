import { NumberInput as MantineNumberInput, type NumberInputProps as MantineNumberInputProps } from '@mantine/core';
import { useRef, useState } from 'react';

interface TypedNumber {
  text: number | string;
  /** What `onChange` received: the text, or a rounded number if the field only takes whole ones. */
  sent: number | string;
  /** The `value` property of the field after that. If it changes to another number, that replaces the text. */
  value: MantineNumberInputProps['value'];
}

/**
 * A click selects the number, so that typing replaces it. Another click sets the caret. Until the user leaves the field,
 * it shows the typed text, even if that is empty or the caller ignores it, unless the value is changed elsewhere.
 */
export function NumberField(props: MantineNumberInputProps) {
  const { value, clampBehavior } = props;
  const isWhole = props.allowDecimal === false;
  const hadFocus = useRef(false);
  const isNew = useRef(true);
  const [typed, setTyped] = useState<TypedNumber | null>(null);
  const isAccepted = typed !== null && Number(typed.sent) === Number(value);
  if (typed && typed.value !== value) setTyped(isAccepted ? { ...typed, value } : null);
  return (
    <MantineNumberInput
      {...props}
      // If a whole number refused the point, "2.5" would become 25.
      allowDecimal
      // A comma separates thousands. By default, "1,920" would be pasted as 1.
      {...(isWhole && { allowedDecimalSeparators: ['.'] })}
      // Some callers ignore incomplete numbers. Leaving the field must not replace the value with the nearest limit.
      {...(typed && !isAccepted && clampBehavior !== 'strict' && { clampBehavior: 'none' })}
      value={value === undefined ? undefined : (typed?.text ?? value)}
      onChange={(text) => {
        const sent = isWhole ? wholeNumberOf(text) : text;
        setTyped({ text, sent, value });
        props.onChange?.(sent);
      }}
      onBlur={(event) => {
        setTyped(null);
        props.onBlur?.(event);
      }}
      // A dialog focuses its first field. Without the selection, the typed digits would be added to the number.
      onFocusCapture={(event) => {
        if (isNew.current) event.currentTarget.select();
        isNew.current = false;
        props.onFocusCapture?.(event);
      }}
      onPointerDown={(event) => {
        hadFocus.current = document.activeElement === event.currentTarget;
        props.onPointerDown?.(event);
      }}
      onClick={(event) => {
        const { selectionStart, selectionEnd } = event.currentTarget;
        if (!hadFocus.current && selectionStart === selectionEnd) event.currentTarget.select();
        props.onClick?.(event);
      }}
    />
  );
}

function wholeNumberOf(value: number | string): number | string {
  const text = String(value);
  if (!/\d\.\d*$/.test(text)) return value;
  // "1.920" is how some languages write 1,920.
  return /^-?[1-9]\d{0,2}\.\d{3}$/.test(text) ? Number(text.replace('.', '')) : Math.round(Number(text));
}
