/** Reads the text of text, sticker and shape nodes. */
import type { BoardNode } from '../../../shared/board/model.ts';
import { plainTextOf, sanitizeBoardHtml } from './sanitizeBoardHtml.ts';
import type { TextStyle } from './textStyle.ts';

export type TextData = {
  textHtml: string;
  textStyle: TextStyle;
};

export function textHtmlOf({ data }: BoardNode): string {
  return sanitizeBoardHtml(data.textHtml);
}

export function nodePlainTextOf({ data }: BoardNode): string {
  return plainTextOf(data.textHtml);
}
