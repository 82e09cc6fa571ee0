/** Reads PPTX files: `openPptxPackage` opens the file, `createSlideReader` reads its slides. */
export type { PptxSlideModel, SlideElement } from './model/elements.ts';
export { openPptxPackage, type PptxPackage } from './package/pptxPackage.ts';
export { createSlideReader, readSlide, type SlideReader } from './slides/readSlide.ts';
