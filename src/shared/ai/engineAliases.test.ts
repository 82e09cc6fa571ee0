/*
 * Checks that provider model ids turn into the program's aliases in file names, texts and export
 * names. File names are masked more cautiously than texts, so the same word can survive in one and
 * be replaced in the other.
 */
import { expect, it } from 'vitest';
import {
  buildEngineExportStem,
  getEngineAlias,
  maskEngineNamesInFileName,
  maskEngineNamesInText,
  sanitizeFilePart,
} from './engineAliases.ts';

// A bare "Gemini" stays because file names use only ids with a digit or slash. "verylongext"
// exceeds eight characters and therefore counts as part of the stem, while ".png" is all extension
// and gets the fallback stem.
it.each([
  ['거실 시안 2.pdf', '거실 시안 2.pdf'],
  ['Gemini House plan.pdf', 'Gemini House plan.pdf'],
  ['Seedance-2.0-Fast.mp4', 'Tarvex-Motion.mp4'],
  ['fal-ai_kling-video_v3_pro_image-to-video clip.mp4', 'Tarvex-Real clip.mp4'],
  ['fal-ai/kling-video/v3/pro/image-to-video.mp4', 'Tarvex-Real.mp4'],
  ['Gemini-3-Pro-Image result.PNG', 'Tarvex-Studio result.PNG'],
  ['veo-3.1-lite.mp4', 'Tarvex-Lite.mp4'],
  ['render_gpt-image-2.5-flare.png', 'render_Tarvex-Pro.5-flare.png'],
  ['my photo: 1/2.jpeg', 'my photo 1 2.jpeg'],
  ['../../etc/passwd', 'etc passwd'],
  ['x.verylongext', 'x.verylongext'],
  ['.png', 'Tarvex-Render.png'],
  ['  ', 'Tarvex-Render'],
])('changes the file name %s to %s', (given, offered) => {
  expect(maskEngineNamesInFileName(given)).toBe(offered);
  // Masking a finished name again must change nothing.
  expect(maskEngineNamesInFileName(offered)).toBe(offered);
});

it('masks engine names in texts and returns null unchanged', () => {
  // The spaces keep the full hyphenated id from matching, so only the word "Gemini" is replaced.
  expect(maskEngineNamesInText('Made with Gemini 3 Pro Image')).toBe('Made with Tarvex-Studio 3 Pro Image');
  expect(maskEngineNamesInText(null)).toBeNull();
});

it('builds export names from the alias and the local time', () => {
  // Months count from zero, so 2 gives "03" in the stem.
  const timestamp = new Date(2026, 2, 2, 9, 5, 7);
  expect(buildEngineExportStem('kling-v3', { prefix: 'video', suffixParts: ['16:9', ' 5 s ', ''], timestamp })).toBe(
    'video_Tarvex-Real_16-9_5-s_20260302_090507',
  );
  expect(buildEngineExportStem(null, { timestamp })).toBe('Tarvex-Render_20260302_090507');
  // An invalid time falls back to the current one, so only the format can be checked.
  expect(buildEngineExportStem(null, { timestamp: Number.NaN })).toMatch(/^Tarvex-Render_\d{8}_\d{6}$/);
});

it('finds engines in any letter case and ignores inherited object properties', () => {
  expect(getEngineAlias(' KLING-V3 ')).toBe('Tarvex-Real');
  expect(getEngineAlias('constructor')).toBe('Tarvex-Render');
  expect(sanitizeFilePart('--a--')).toBe('a');
  expect(sanitizeFilePart('???')).toBe('');
});
