import { type RefObject, useLayoutEffect, useRef } from 'react';

/** Selects the value of a focused field, so that the next text replaces it, also after Enter or Escape. */
export function useSelectedValue(isTyping: boolean, value: string): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new text loses the selection
  useLayoutEffect(() => {
    if (!isTyping && document.activeElement === field.current) field.current?.select();
  }, [isTyping, value]);
  return field;
}
