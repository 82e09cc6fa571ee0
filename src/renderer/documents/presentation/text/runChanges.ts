/** Changes texts of the model in place. */
import type { SlideElement } from '../model/elements.ts';
import type { TextBody, TextRun } from '../model/text.ts';

const PARAGRAPH_SEPARATOR = '\u2029';

/** SmartArt drawings separate paragraphs inside one run with this character. */
export function splitParagraphsAtMarks(body: TextBody): void {
  const isPlain = body.paragraphs.every(({ runs }) => runs.every(({ text }) => !text.includes(PARAGRAPH_SEPARATOR)));
  if (isPlain) return;
  body.paragraphs = body.paragraphs.flatMap((paragraph) => {
    const lines: TextRun[][] = [[]];
    for (const run of paragraph.runs) {
      for (const [index, text] of run.text.split(PARAGRAPH_SEPARATOR).entries()) {
        if (index > 0) lines.push([]);
        if (text) lines.at(-1)?.push({ ...run, text });
      }
    }
    return lines.map((runs) => ({ ...paragraph, runs }));
  });
}

export function fillSlideNumberFields(element: SlideElement, slideNumber: number): void {
  if (element.type === 'group') for (const child of element.children) fillSlideNumberFields(child, slideNumber);
  if (element.type !== 'text' && element.type !== 'shape') return;
  for (const { runs } of element.text?.paragraphs ?? []) {
    for (const run of runs) if (run.field === 'slidenum') run.text = String(slideNumber);
  }
}
