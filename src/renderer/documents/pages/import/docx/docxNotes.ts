/** Collects the footnotes and endnotes of a Word file. A page shows them at its end, with the same marks as in the text. */
import { formatListNumber } from '../listNumbers.ts';
import type { NoteKind } from './docxRuns.ts';

export interface DocxNote {
  kind: NoteKind;
  id: string;
  mark: string;
}

/** As in Word, so that both kinds can be told apart. */
const FORMATS = { footnote: 'decimal', endnote: 'lowerRoman' } as const;

export function createDocxNotes() {
  const notes: DocxNote[] = [];
  return {
    markOf(kind: NoteKind, id: string): string {
      const known = notes.find((note) => note.kind === kind && note.id === id);
      if (known) return known.mark;
      const number = notes.filter((note) => note.kind === kind).length + 1;
      const mark = `[${formatListNumber(number, FORMATS[kind])}]`;
      notes.push({ kind, id, mark });
      return mark;
    },
    ofKind: (kind: NoteKind): readonly DocxNote[] => notes.filter((note) => note.kind === kind),
  };
}
