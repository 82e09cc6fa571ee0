/** Replaces the names of AI providers with the program's own engine names in file names and texts for users. */

import { cleanFileName, cleanFileStem } from '../files/fileNames.ts';

const FALLBACK_ALIAS = 'Tarvex-Render';

/** Maps the provider's model id to our name for it. */
export const ENGINE_ALIASES: Readonly<Record<string, string>> = Object.freeze({
  'luma-dream-machine': 'Tarvex-Flow',
  luma: 'Tarvex-Flow',
  'luma-ai': 'Tarvex-Flow',
  'kling-v3': 'Tarvex-Real',
  'kling-3.0': 'Tarvex-Real',
  'kling-3.0-pro': 'Tarvex-Real',
  'kling-2.5-turbo-pro': 'Tarvex-Real',
  'fal-ai/kling-video/v3/pro/image-to-video': 'Tarvex-Real',
  'fal-ai/kling-video/v2.5-turbo/pro/image-to-video': 'Tarvex-Real',
  'fal-sdxl': 'Tarvex-Pro',
  'stable-diffusion-xl': 'Tarvex-Pro',
  'gpt-image-2': 'Tarvex-Pro',
  'openai/gpt-image-2/edit': 'Tarvex-Pro',
  gemini: 'Tarvex-Studio',
  'gemini-2.5-flash-image': 'Tarvex-Studio',
  'gemini-2.5-flash-image-preview': 'Tarvex-Studio',
  'gemini-3.1-flash-image': 'Tarvex-Studio',
  'gemini-3-pro-image': 'Tarvex-Studio',
  'veo-3.1': 'Tarvex-Cinema',
  'veo-3.1-preview-0512': 'Tarvex-Cinema',
  'veo-3.1-lite': 'Tarvex-Lite',
  'veo-3.1-lite-preview-0512': 'Tarvex-Lite',
  'veo-3.1-lite-generate-preview': 'Tarvex-Lite',
  'seedance-2.0': 'Tarvex-Motion',
  'seedance-2.0-fast': 'Tarvex-Motion',
  'seedance-2.0-standard': 'Tarvex-Motion',
  'bytedance/seedance-2.0/fast/image-to-video': 'Tarvex-Motion',
  'bytedance/seedance-2.0/image-to-video': 'Tarvex-Motion',
  seedvr: 'Tarvex-Vizav',
});

type FileText = string | number | null | undefined;

export interface ExportStemOptions {
  prefix?: FileText;
  suffixParts?: readonly FileText[];
  timestamp?: Date | number;
}

/** Returns a file name without extension: prefix, alias, suffixes and time, joined by "_". */
export function buildEngineExportStem(engineName: FileText, options: ExportStemOptions = {}): string {
  const { prefix, suffixParts = [], timestamp } = options;
  return [
    sanitizeFilePart(prefix),
    getEngineAlias(engineName),
    ...suffixParts.map((part) => sanitizeFilePart(part)),
    formatFileTimestamp(timestamp),
  ]
    .filter(Boolean)
    .join('_');
}

export function getEngineAlias(engineName: FileText, fallback = FALLBACK_ALIAS): string {
  const key = normalizeEngineKey(engineName);
  return sanitizeFilePart(Object.hasOwn(ENGINE_ALIASES, key) ? ENGINE_ALIASES[key] : fallback, fallback);
}

export function normalizeEngineKey(engineName: FileText): string {
  return plainText(engineName).trim().toLowerCase();
}

/**
 * Returns the name under which a file is saved. Names like "Gemini House" are kept, because users type them themselves.
 * Only model ids like "gemini-3-pro-image" are replaced.
 */
export function maskEngineNamesInFileName(fileName: FileText, fallback = FALLBACK_ALIAS): string {
  const name = plainText(fileName).trim();
  const extension = /\.[a-z\d]{1,8}$/i.exec(name)?.[0] ?? '';
  const stem = name.slice(0, name.length - extension.length);
  return (cleanFileStem(maskEngineNames(stem, MODEL_ID_MASKS)) || fallback) + extension;
}

export function maskEngineNamesInText(text: string): string;
export function maskEngineNamesInText(text: string | null | undefined): string | null | undefined;
export function maskEngineNamesInText(text: string | null | undefined): string | null | undefined {
  return text && maskEngineNames(text, MASKS);
}

/** Returns the text as a part of a generated file name, without spaces. */
export function sanitizeFilePart(value: FileText, fallback = ''): string {
  const part = cleanFileName(plainText(value)).replace(/[ -]+/g, '-').replace(/^-|-$/g, '');
  return part || fallback;
}

/** Returns the local time as YYYYMMDD_HHMMSS. */
export function formatFileTimestamp(timestamp: Date | number = Date.now()): string {
  const given = new Date(timestamp);
  const time = Number.isNaN(given.getTime()) ? new Date() : given;
  const digits = (value: number, length = 2) => String(value).padStart(length, '0');
  const date = digits(time.getFullYear(), 4) + digits(time.getMonth() + 1) + digits(time.getDate());
  return `${date}_${digits(time.getHours())}${digits(time.getMinutes())}${digits(time.getSeconds())}`;
}

/** Only Latin letters count as part of a word, because Korean particles follow a name without a space. */
const LETTER = '\\p{Script=Latin}';

/**
 * Longer ids come first, so that "veo-3.1-lite" isn't replaced as "veo-3.1". Ids inside longer words are ignored;
 * otherwise "Plumage.jpg" would lose its "luma".
 */
const MASKS = Object.entries(ENGINE_ALIASES)
  .toSorted(([one], [other]) => other.length - one.length)
  .flatMap(([id, alias]) =>
    spellingsInFiles(id).map((spelling) => ({
      id,
      pattern: new RegExp(`(?<!${LETTER})${RegExp.escape(spelling)}(?!${LETTER})`, 'giu'),
      alias,
    })),
  );

const MODEL_ID_MASKS = MASKS.filter(({ id }) => /[\d/]/.test(id));

function maskEngineNames(text: string, masks: typeof MASKS): string {
  return masks.reduce((masked, { pattern, alias }) => masked.replace(pattern, alias), text);
}

function spellingsInFiles(id: string): string[] {
  return [...new Set([id, sanitizeFilePart(id), id.replace(/[/\\]+/g, '-'), id.replace(/[/\\]+/g, '_')])];
}

function plainText(value: FileText): string {
  return value === null || value === undefined ? '' : String(value);
}
