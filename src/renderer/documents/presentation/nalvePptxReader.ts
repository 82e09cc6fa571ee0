/** Reads presentations: a file becomes a package, and its slides become models that can be shown, edited and written. */
export type { PptxSlideModel, SlideElement } from './model/elements.ts';
export { openPptxPackage, type PptxPackage } from './package/pptxPackage.ts';
export { createSlideReader, readSlide, type SlideReader } from './slides/readSlide.ts';
