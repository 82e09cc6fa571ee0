/**
 * Copied objects of slides. They stay in this window, so that they travel between pages and documents. The clipboard of
 * the system gets their texts and a mark, which tells later whether something else was copied since.
 */
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, textOf } from '../../../../shared/records/looseValues.ts';

export interface CopiedObjects {
  documentId: string;
  objects: readonly LooseRecord[];
}

let copied: CopiedObjects | null = null;
/** Null while the clipboard of the system cannot tell: the mark is still being written, or was refused. */
let mark: string | null = null;

export function keepCopied(next: CopiedObjects): void {
  copied = next;
  mark = null;
  const written = crypto.randomUUID();
  const text = next.objects
    .map((object) => textOf(object.text))
    .filter(Boolean)
    .join('\n');
  const html = `<span data-slide-objects="${written}">${escapeHtml(text)}</span>`;
  const formats = { 'text/html': html, 'text/plain': text };
  navigator.clipboard.write([new ClipboardItem(formats)]).then(
    () => {
      if (copied === next) mark = written;
    },
    (error) => console.warn('[slides] the system clipboard keeps its content:', messageOf(error)),
  );
}

/** `html`: the markup on the clipboard of the system. Returns null if something else was copied after the objects. */
export function copiedObjects(html: string): CopiedObjects | null {
  return mark === null || html.includes(mark) ? copied : null;
}

/** After a paste, so that the next one lands beside it. */
export function moveCopied(next: CopiedObjects): void {
  copied = next;
}
