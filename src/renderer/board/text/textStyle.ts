/** The text style of a node. */
import type { CSSProperties } from 'react';
import type { BoardNode } from '../../../shared/board/model.ts';
import { DEFAULT_TEXT_STYLE } from '../../../shared/board/nodes/nodeFactories.ts';
import { recordOf } from '../../../shared/records/looseValues.ts';
import { defaultTextColorOf } from '../nodes/nodeTraits.ts';

export type TextStyle = {
  fontFamily: string;
  fontSize: number;
  fontWeight: number;
  fontStyle: string;
  textAlign: 'left' | 'center' | 'right';
  /** Empty for the theme's text color. */
  color: string;
};

/** Fonts that are available on every computer, so that a shared board looks the same everywhere. */
export const FONT_FAMILIES = [
  { value: '', stack: 'var(--sorn-font)' },
  { value: 'serif', stack: '"Noto Serif KR", "Nanum Myeongjo", Batang, AppleMyungjo, Georgia, serif' },
  { value: 'monospace', stack: 'var(--sorn-font-mono)' },
] as const;

export function textStyleOf(node: BoardNode): TextStyle {
  const style = recordOf(node.data.textStyle);
  const fields = Object.entries(DEFAULT_TEXT_STYLE).map(([field, value]) => [
    field,
    typeof style[field] === typeof value ? style[field] : value,
  ]);
  return Object.fromEntries(fields) as TextStyle;
}

export function fontStackOf(fontFamily: string): string {
  return FONT_FAMILIES.find(({ value }) => value === fontFamily)?.stack ?? FONT_FAMILIES[0].stack;
}

export function cssOf(node: BoardNode): CSSProperties {
  const { fontFamily, color, ...style } = textStyleOf(node);
  return { ...style, fontFamily: fontStackOf(fontFamily), color: color || defaultTextColorOf(node) || undefined };
}
