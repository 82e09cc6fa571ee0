import { type ImageDocument, walkLayers } from '../../../shared/imageEditor/imageDocument.ts';

/** This font is part of the program, so it is available on every computer. */
const OWN_FONT = 'Pretendard';

const CANDIDATES = [
  'Noto Sans KR',
  'Noto Sans CJK KR',
  'Noto Serif KR',
  'Noto Serif CJK KR',
  'Nanum Gothic',
  'Nanum Myeongjo',
  'Malgun Gothic',
  'Batang',
  'Gulim',
  'Apple SD Gothic Neo',
  'AppleMyungjo',
  'Arial',
  'Helvetica Neue',
  'Georgia',
  'Times New Roman',
  'Garamond',
  'Futura',
  'Courier New',
  'Impact',
];

let found: string[] | null = null;

/** Returns the common fonts that are installed on this computer. */
export function availableFonts(): string[] {
  found ??= [OWN_FONT, ...CANDIDATES.filter(isInstalled)];
  return found;
}

/** Returns the fonts of the document's texts that this computer doesn't have. */
export function missingFonts({ layers }: ImageDocument): string[] {
  const used = new Set([...walkLayers(layers)].flatMap((layer) => (layer.type === 'text' ? layer.font : [])));
  return [...used].filter((font) => font !== OWN_FONT && !isInstalled(font));
}

const SAMPLE = '한글 mmmmwwwiiil 0123';

/**
 * A missing font is replaced by the next one in the list. So the font is missing if the text has the same width without
 * it. One difference is enough: the font may itself be the default serif font of the system.
 */
function isInstalled(font: string): boolean {
  const pen = new OffscreenCanvas(1, 1).getContext('2d');
  if (!pen) return false;
  return ['monospace', 'serif'].some((fallback) => {
    pen.font = `72px ${fallback}`;
    const plain = pen.measureText(SAMPLE).width;
    pen.font = `72px "${font}", ${fallback}`;
    return pen.measureText(SAMPLE).width !== plain;
  });
}
