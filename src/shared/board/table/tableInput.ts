/** Converts keys into table commands, and cells into HTML for the clipboard. */
import { escapeHtml } from '../text/html.ts';
import { normalizeCell, type TableCell } from './tableModel.ts';

export type TableKeyCommand =
  { type: 'cancel' | 'newline' } | { type: 'move'; direction: 'up' | 'down' | 'next' | 'previous' };

interface KeyInput {
  key: string;
  shiftKey?: boolean;
  altKey?: boolean;
  isComposing?: boolean;
  nativeEvent?: { isComposing?: boolean };
}

/**
 * Returns the command for a key while a cell is being edited. Ignores keys that belong to an input method, for example
 * for Korean.
 */
export function tableKeyCommand(event: KeyInput): TableKeyCommand | undefined {
  const { key, shiftKey, altKey } = event;
  if (event.isComposing || event.nativeEvent?.isComposing) return undefined;
  if (key === 'Escape') return { type: 'cancel' };
  if (key === 'Tab') return { type: 'move', direction: shiftKey || altKey ? 'previous' : 'next' };
  if (key !== 'Enter') return undefined;
  return altKey ? { type: 'newline' } : { type: 'move', direction: shiftKey ? 'up' : 'down' };
}

export function tableCellHtml(value: Partial<TableCell> | null): string {
  const cell = normalizeCell(value);
  const decoration = [cell.underline && 'underline', cell.linethrough && 'line-through'].filter(Boolean).join(' ');
  const declarations: [string, string | number][] = [
    ['text-align', cell.textAlign],
    ['vertical-align', cell.verticalAlign],
    ['color', cell.textColor],
    ['background-color', cell.backgroundColor],
    ['font-family', cell.fontFamily],
    ['font-size', `${cell.fontSize}px`],
    ['font-weight', cell.fontWeight],
    ['font-style', cell.fontStyle],
    ['text-decoration', decoration],
  ];
  const style = declarations.flatMap(([name, given]) => {
    const clean = cleanStyleValue(given);
    return clean ? `${name}:${clean}` : [];
  });
  return `<td style="${escapeHtml(style.join(';'))}">${escapeHtml(cell.text)}</td>`;
}

/** Returns an empty string for values that could end the CSS declaration or load a URL. */
function cleanStyleValue(value: string | number): string {
  const text = String(value).trim();
  return /[;{}<>\\@]|\/\*|url\s*\(|expression\s*\(/i.test(text) ? '' : text;
}
