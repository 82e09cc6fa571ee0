import '../../../ui/pretendard.css';

/** Texts are measured when they are created, so the typeface has to be there before. */
export async function loadSlideFonts(): Promise<void> {
  await document.fonts.load('16px Pretendard');
}
