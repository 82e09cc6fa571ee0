import '../../../ui/pretendard.css';

/** Loads the font of the slides. Call it before texts are created, because they are measured at that moment. */
export async function loadSlideFonts(): Promise<void> {
  await document.fonts.load('16px Pretendard');
}
